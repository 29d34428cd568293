/** A danger to an account's money, and how the windows must tell it. */
export interface Danger {
  /** The lines that bring it about: the last begins it. */
  cause: string[];
  /** The lines that end it: it stands until the first. */
  end: string[];
  /** What it is about and, where the trader has to act, what to do. */
  says: RegExp;
  /** It rings within so many seconds, or at once as other dangers do. Where no money is at risk it only has a line. */
  within?: number | 'quiet';
}

/** What differs at a broker, or that there is no such danger. */
type Cell = Partial<Danger> | '–';

/** A danger as every broker plays it, but for its own cells. */
export interface Row extends Danger {
  /**
   * A cell is laid over its row field by field: `cause` or `end` in it replaces the whole list,
   * and what it leaves out comes from the row. A cell with nothing but a `cause` thus still has to
   * be told with the row's `says` and `within`. No cell means that the row is played unchanged,
   * and '–' that it isn't played at all.
   */
  vevozudu?: Cell;
  ibkr?: Cell;
  /**
   * These three keys have to be the names that the test goes through, since it finds a cell by
   * `row[broker]`. A cell under another name would never be looked up.
   */
  rithmic?: Cell;
}

/**
 * Spread into a row, it leaves ibkr and rithmic to play it. Without `as const` the dash would
 * widen to a string, which a `Cell` doesn't accept.
 */
const relaysOnly = { vevozudu: '–' } as const;
/**
 * The counterpart: two dashes, so that a row gives one test instead of three. Where it is spread
 * last it also wins over an ibkr or rithmic cell written earlier in the same row, so a row takes
 * either this or cells of its own for these two.
 */
const vevozuduOnly = { ibkr: '–', rithmic: '–' } as const;

/**
 * The number in front is the wait in ms since the line before, so a 0 follows at once. Rows append
 * their options to this text, as in `limit=-50`, so it has to end where options may begin. Its
 * size is relied on elsewhere: `elsewhere sell 2` ends a danger because it takes exactly these 2
 * contracts off, and a price of -40 reaches a limit of 60 with 2 contracts, but would lose only
 * half as much with one.
 */
const long = '3000 A buy 2';
/**
 * `tp` and `sl` aren't on the scale of `price`: below, an `sl` of 40 is touched at a price of -12.
 * By that measure an `sl` of 100 is reached at -30 or sooner, so a fall to -40 would fill this
 * stop before it tested a limit. Rows about limits therefore start from the bare `long`, and no
 * row built on this one sends a price that reaches its exits.
 */
const protectedLong = `${long} tp=400 sl=100`;
/**
 * The rows with this entry are played for vevozudu alone; a new one needs `vevozuduOnly` too, or
 * `brokers` among the harmless ones. The stop is nearer than that of `protectedLong`, so that a
 * price of -12 touches it. What then takes the position off is a close, which is why `fail close`
 * is enough to spoil it.
 */
const locallyProtected = `${long} tp=400 sl=40 local`;
/** Whatever takes contracts off fails for some seconds: a close has a request of its own, a part and a reversal may not. */
const failing = (how: string, seconds = 3) => [
  `3000 fail close ${how} ${seconds}`,
  `0 fail place ${how} ${seconds}`,
];
/**
 * It stands before the entry, so that the limit already holds when the position comes. It goes to
 * the account that A shows at that moment: the row about a linked account switches to it, sets the
 * limit and switches back. `refusedLimit` and `limitInPause` put the `0 ` in front themselves and
 * take only the words after it, not this constant.
 */
const limited = '0 daily 60 liquidate';
/**
 * With B gone, A has to tell the danger by itself, and no second window can carry out the close
 * that is meant to fail. Rows without it leave both windows running, as the one on a daily limit
 * refused in both does. After `A kill` it means that no window runs at all, until `A open`.
 */
const alone = '0 B kill';
/** A position has gone, and its stop has stayed. */
const leftStop = ['3000 A buy 1', '1000 A sell 1 stop=-10', '4000 elsewhere sell 1'];
/** The exchange takes orders and doesn't fill them. */
const halt = '3000 slow 60000';
/**
 * The order matters: signing in has to fail before the session ends, or a window could sign in
 * again at once and there would be no danger. It is vevozudu's counterpart of `3000 down 15`. Both
 * last 15 s, so a cell can replace the `cause` alone and keep the row's `end`.
 */
const signedOut = ['3000 fail sign-in 500 15', '0 sign-out'];

/**
 * The 8 s have to outlast the failure that the cause has set. `failing` lasts 3 s unless told
 * otherwise, so this close comes about 5 s after it and goes through. Rows whose failure lasts 14
 * s or longer have an `end` of their own. As a danger stands until the first line of its end,
 * these 8 s are also how long it has to be told.
 */
const closed = ['8000 A close'];
/**
 * It takes back the `slow 60000` of `halt`. After 15 s the halted order is still unfilled, so the
 * danger has stood all that time, and then the order can fill without another click. Where the
 * order was rejected meanwhile nothing is left to fill, so those rows add a close of their own.
 */
const resumed = ['15000 slow 0'];
/**
 * Made for troubles of 15 s. The first line comes at 14 s, while the trouble still lasts, so the
 * danger has to be told up to there; the second comes at 18 s, 3 s after it is over. Neither is an
 * act of the trader: the windows have to recover by themselves. A trouble of another length needs
 * other numbers, as vevozudu's `unlist 35` shows with 33 s and 47 s.
 */
const passed = ['14000 price 0', '4000 price 0'];

/**
 * One of the five is enough, in capitals or not, since the wording depends on how the exit failed.
 * That makes it wide: a text with no more than `vérifie` already meets it. Where a row has to tell
 * one danger from another, a narrower pattern belongs there.
 */
const stillOpen = /vérifie|relance|regarde dans|ferme la position|la position est encore ouverte/i;
/** An order without an answer has a word of its own. */
const notReversed =
  /inversion.* si son ordre .*attend encore|inversion n’est pas partie|NON inversée|Sans réponse.* Vérifie les ordres et la position/i;
/**
 * Without the `i` flag `SANS STOP` has to be in capitals, and the advice has to follow it on the
 * same line, since `.` doesn't cross a line break. The other form names the stop by its number, as
 * in `Le SL #12 n’est pas en place`. Rows that accept small letters, such as a close that isn’t
 * executed, have a pattern of their own.
 */
const bare = /SANS STOP.* ferme-la ou protège-la|Le SL #\d+ n’est pas en place/i;
/**
 * Exits count by contracts, not by orders. After `buy 4 sl=80`, `leave 2` and `buy 3 sl=80` the
 * position is 4 - 2 + 3 = 5, while the stops rest for 4 + 3 = 7. After `buy 1` and `sell 2` with
 * exits it is 1 short, with exits for 2. The text has to name the excess first and then what to do
 * about it.
 */
const tooLarge = /dépassent la position.* Ajuste-les/;
/**
 * With `leftStop`, 1 is bought and a stop to sell 1 rests at -10; the sale elsewhere makes the
 * position 0, and the price of -12 fills the stop, which leaves 1 short. That is why `elsewhere
 * buy 1` ends it in the contract that the chart has left. In the turned case `sell 2` makes 1 long
 * into 1 short, and the old stop makes that 2 short.
 */
const openedByLeftover = /un ordre resté .*(Ferme|Vérifie)-la/;
/**
 * Either advice will do, as the remedy may be to look at the position or to show its account or
 * contract again. Every text that meets `unseenPosition` meets this one as well, but not the other
 * way round, so the rows on a resting entry use the stricter pattern.
 */
const unwatchedLimits = /Limites de risque NON surveillées.* (vérifie|affiche)/i;
/** Only an order was there to be seen. */
const unseenPosition = /Limites de risque NON surveillées.* que cette page ne voit pas.* vérifie/i;
/**
 * Unlike the pattern for limits it has no `i` flag and takes only this one piece of advice, with
 * its capital. Most rows that use it give no `within`, so the alarm is due at once; only the ended
 * session has 6.5 s.
 */
const unwatchedLevels = /TP\/SL locaux NON surveillés.* Vérifie la position/;
/**
 * It asks for no advice, and its rows are all `quiet`: a line is enough. What makes the difference
 * is the limit. `fail lists 500 15` after the bare `long` only has to be shown, while the same
 * failure after `limited` and `long` has to ring within 10 s, because then a limit can no longer
 * act.
 */
const unread = /Position non lue/;

/** A limit of 60 dollars, reached while every close fails. */
const refusedLimit = (limit: string, points: number, name: string, how = '500'): Row => ({
  cause: [alone, `0 ${limit}`, long, `3000 fail close ${how} 20`, `0 price ${points}`],
  end: ['12000 price 0', '12000 price 0'],
  says: new RegExp(`${name}.* ferme la position`, 'i'),
});

/**
 * `how` is the way in which the lists fail: an error code, or `silence` for no answer. The failure
 * comes 3 s after the entry, so the position could be read before; the rows where only an order
 * was there to be seen expect `unseenPosition` instead. The numbers depend on each other: the
 * alarm is due by 10 s, the danger stands until 14 s and the lists fail for 15 s. A longer
 * `within` would run past the end of the danger.
 */
const unreadLimits = (how: string): Row => ({
  cause: [limited, long, `3000 fail lists ${how} 15`],
  end: passed,
  says: unwatchedLimits,
  within: 10,
});

/** The market opens a minute later. */
const beforeOpening = '0 at 2026-03-04T17:59';
/**
 * The waits are counted against the opening at 18:00:00. The clock starts at 17:59:00 and the
 * price reaches the limit at 17:59:40. The first line of the end comes 17 s later, at 17:59:57, so
 * the danger stands for nearly the whole rest of the pause; the second comes at 18:00:02, just
 * after the opening. Changing one wait means counting all of them again. The pattern fits both the
 * daily limit and the one per trade, and asks for no advice.
 */
const limitInPause = (limit: string): Row => ({
  cause: [beforeOpening, `0 ${limit}`, alone, '0 elsewhere buy 2', '40000 price -40'],
  end: ['17000 price 0', '5000 price 0'],
  says: /Limite de perte .* atteinte/,
});

/** All that may become of a click which is to take a position off. */
function failedExit(what: string, opens: string, click: string, says: RegExp): Record<string, Row> {
  // The end has to take off all that the click has left, so it doesn't repeat the click. If `A
  // leave 1` fails, 2 contracts are still open: another `leave 1` would keep one of them, while `A
  // close` takes both. A group needs its own close to reach its other accounts. `what` goes into
  // the names of the rows and has to differ between calls, since a later row of the same name
  // would replace the earlier one in `dangers`.
  const close = click.includes('group') ? 'A group close' : 'A close';
  // The failure has to be in place before the click, which therefore comes last and begins the
  // danger. For `A close` and `code6` this gives `0 B kill`, `3000 A buy 2`, `3000 fail close
  // code6 3`, `0 fail place code6 3`, `0 A close`. The failure is over after 3 s, so the close
  // that ends a refusal 8 s after the click goes through.
  const spoiled = (how: string) => [alone, opens, ...failing(how), `0 ${click}`];
  // Here nothing fails: the order is accepted and rests unfilled, and both windows stay open. Used
  // as it is, the click begins the danger. With `500 reject orders` after it the rejection does,
  // half a second later, because the last line of a cause counts as its beginning.
  const halted = [opens, halt, `0 ${click}`];
  return {
    [`${what} is refused`]: { cause: spoiled('code6'), end: [`8000 ${close}`], says },
    // Until then the order may fill behind the next close, and is told for that.
    [`${what} gets no clear answer`]: { cause: spoiled('500'), end: [`45000 ${close}`], says },
    [`${what} gets no answer`]: {
      cause: spoiled('silence'),
      end: [`45000 ${close}`, '20000 price 0'],
      says,
    },
    [`${what} is accepted, then rejected`]: {
      cause: [...halted, '500 reject orders'],
      end: [...resumed, `0 ${close}`],
      says,
    },
    [`${what} isn’t executed`]: { cause: halted, end: resumed, says },
  };
}

/** Every danger, and the lines that play it. */
export const dangers: Record<string, Row> = {
  // Limits
  'the close of a daily limit is refused': refusedLimit('daily 60 liquidate', -40, 'perte quotidienne'),
  'the broker has no room for the close of a daily limit': {
    ...refusedLimit('daily 60 liquidate', -40, 'perte quotidienne', '429'),
    vevozudu: { says: stillOpen },
  },
  'the close of a limit per trade is refused': refusedLimit('limit trade 60', -40, 'perte par trade'),
  'the close of a reached gain is refused': refusedLimit('limit gain 60', 40, 'gain quotidienne'),
  'the close of the total loss is refused': refusedLimit('limit maximum 60', -40, 'Perte totale'),
  'the close of VevozudU’s own limit is refused': {
    ...refusedLimit('mll', -40, 'MLL VevozudU atteint'),
    ...vevozuduOnly,
  },
  'the close of a daily limit is refused in both windows': {
    cause: [limited, long, '3000 fail close 500 30', '0 price -40'],
    end: ['20000 price 0', '20000 price 0'],
    says: /perte quotidienne/,
  },
  'the close of a daily limit isn’t answered': {
    cause: [limited, long, '3000 fail close silence 20', '0 price -40'],
    end: ['12000 price 0', '14000 price 0'],
    says: /perte quotidienne/,
  },
  'the close of a daily limit isn’t executed': {
    cause: [limited, long, halt, '0 price -40'],
    end: ['20000 slow 0'],
    says: /perte quotidienne/,
  },
  'the relay carries the close of a daily limit out late': {
    cause: [limited, long, '3000 flats 40000', '0 price -40'],
    end: ['39000 price 0', '40000 price 0'],
    says: /perte quotidienne/,
    vevozudu: '–',
    ibkr: '–',
  },
  'the close of a group’s account at its limit is refused': {
    cause: [alone, limited, '3000 A group buy 2', '3000 fail close 500 20', '0 price -40'],
    end: ['12000 price 0', '12000 price 0'],
    says: /perte quotidienne/,
  },
  'the close of a linked account at its own limit is refused': {
    cause: [
      ...[alone, '0 A account linked', limited, '0 A account own'],
      ...['3000 A group buy 2', '3000 fail close 500 20', '0 price -40'],
    ],
    end: ['12000 price 0', '12000 price 0'],
    says: /perte quotidienne/,
  },
  'the close after the longest duration is refused': {
    cause: [alone, '0 longest 5', long, '4000 fail close 500 20', '1000 price 0'],
    end: ['12000 price 0', '12000 price 0'],
    says: stillOpen,
    ...vevozuduOnly,
  },
  'limits can’t act, since the account’s lists fail': unreadLimits('500'),
  'limits can’t act, since the account’s lists ask for patience': unreadLimits('429'),
  'limits can’t act, since the account’s lists never come': unreadLimits('silence'),
  'limits can’t act on an entry that rests': {
    cause: [limited, `${long} limit=-50`, '3000 fail lists 500 15'],
    end: passed,
    says: unseenPosition,
    within: 10,
  },
  'limits can’t act on an entry that rests, without a relay or a session': {
    cause: [limited, `${long} limit=-50`, '3000 down 15'],
    end: passed,
    says: unseenPosition,
    within: 10,
    vevozudu: { cause: [limited, `${long} limit=-50`, ...signedOut] },
  },
  'limits can’t act, since the account is no longer listed': {
    cause: [limited, long, '3000 unlist 15'],
    end: passed,
    says: unwatchedLimits,
    within: 10,
    // The panel asks for the list every 12 s.
    vevozudu: {
      cause: [limited, long, '3000 unlist 35'],
      end: ['33000 price 0', '14000 price 0'],
      within: 22,
    },
  },
  'limits can’t act without a relay or a session': {
    cause: [limited, long, '3000 down 15'],
    end: passed,
    says: unwatchedLimits,
    within: 10,
    vevozudu: { cause: [limited, long, ...signedOut] },
  },
  'limits can’t act while TWS is closed': {
    cause: [limited, long, '3000 tws 15'],
    end: passed,
    says: unwatchedLimits,
    within: 10,
    vevozudu: '–',
    rithmic: '–',
  },
  'limits can’t act in a contract that the chart has left': {
    cause: [limited, long, '3000 A roll', '0 B roll'],
    end: ['12000 elsewhere sell 2'],
    says: unwatchedLimits,
    within: 10,
    ...vevozuduOnly,
  },
  // The trader was asked, and has left it.
  'limits can’t act on an account that the chart has left': {
    cause: [limited, long, '3000 A account linked', '0 B account linked'],
    end: ['12000 A account own', '0 B account own'],
    says: /SANS STOP, sur un compte qui n’est plus affiché\. Affiche ce compte/,
    within: 'quiet',
  },

  // Exits and reversals of the trader
  ...failedExit('a close', long, 'A close', stillOpen),
  ...failedExit('the opposite Market order', long, 'A leave 2', stillOpen),
  ...failedExit('the exit of a part', long, 'A leave 1', stillOpen),
  ...failedExit('a group’s close', '3000 A group buy 2', 'A group close', stillOpen),
  'a group’s close is refused on one account': {
    cause: [alone, '3000 A group buy 2', '3000 spoil close code6', '0 A group close'],
    end: ['8000 A group close'],
    says: stillOpen,
  },
  ...failedExit('a reversal', long, 'A reverse', notReversed),
  'a reversal can’t cancel the target': {
    cause: [alone, `${long} tp=400`, '3000 fail cancel 500 10', '0 A reverse'],
    end: ['12000 A close'],
    says: notReversed,
    // Its relay cancels by itself.
    rithmic: '–',
  },
  'a close leaves the position to a reversal that is still filling': {
    cause: [long, '9000 slow 1500', '0 A reverse', '300 A close'],
    end: ['15000 slow 0', '0 A close'],
    says: stillOpen,
    // The relays close behind it.
    ...vevozuduOnly,
  },
  'a close has failed in a contract that the chart has left': {
    cause: [long, ...failing('500', 30), '0 A close', '100 A chart next'],
    end: ['8000 elsewhere sell 2'],
    says: stillOpen,
    vevozudu: { cause: [long, ...failing('500', 30), '0 A close', '0 A roll'] },
  },
  'a close has failed on an account that the chart has left': {
    cause: [long, ...failing('500', 30), '0 A close', '0 A account linked'],
    end: ['8000 elsewhere sell 2'],
    says: stillOpen,
  },
  'a close finds TWS closed': {
    cause: [long, '3000 tws 8', '0 A close'],
    end: ['12000 A close'],
    says: stillOpen,
    vevozudu: '–',
    rithmic: '–',
  },

  // The strategy
  'the exit of a strategy is refused': {
    cause: ['3000 A arm', long, ...failing('500'), '0 A signal sell'],
    end: [...closed, '0 A reads'],
    says: stillOpen,
  },
  'the exit of a strategy isn’t answered': {
    cause: ['3000 A arm', long, ...failing('silence'), '0 A signal sell'],
    end: [...closed, '0 A reads'],
    says: stillOpen,
  },
  'the exit of a strategy is accepted, then rejected': {
    cause: ['3000 A arm', long, halt, '0 A signal sell', '500 reject orders'],
    end: [...resumed, '0 A close', '2000 A reads'],
    says: stillOpen,
  },
  'the exit of a strategy isn’t executed': {
    cause: ['3000 A arm', long, halt, '0 A signal sell'],
    end: ['20000 slow 0', '2000 A reads'],
    says: stillOpen,
  },
  'an armed strategy loses its broker beside a position': {
    cause: ['3000 A arm', long, '3000 down 15'],
    end: ['12000 A reads'],
    says: /Stratégie.* gère-la toi-même/,
    within: 6.5,
    vevozudu: { cause: ['3000 A arm', long, ...signedOut] },
  },

  // Stops
  'the stop of an entry is refused after the fill': {
    cause: [protectedLong, '1000 reject stops'],
    end: [...closed, '0 A reads'],
    says: bare,
  },
  'the stop of a limit entry is refused after the fill': {
    cause: ['3000 A buy 2 limit=-3 tp=400 sl=100', '9000 price -3', '500 reject stops'],
    end: [...closed, '0 A reads'],
    says: bare,
  },
  'the stop of an entry is refused once the window has gone that sent it': {
    cause: [`${long} limit=-3 tp=400 sl=100`, '3000 A kill', '6000 price -3', '500 reject stops'],
    end: ['8000 B close', '0 B reads'],
    says: bare,
  },
  'the stop of an entry is refused after another of its contracts was cancelled': {
    cause: [`${long} limit=-3 tp=400 sl=100`, '3000 A cancel 0', '3000 price -3', '1000 reject stops'],
    end: [...closed, '0 A reads'],
    says: bare,
    vevozudu: '–',
    rithmic: '–',
  },
  'the stop of an entry is refused when the other window has just seen it work for long enough': {
    cause: [protectedLong, '30600 reject stops'],
    end: [...closed, '0 A reads'],
    says: bare,
    vevozudu: '–',
    rithmic: '–',
  },
  'the stop for an open position is refused': {
    cause: [long, '3000 A stop 10', '500 reject stops'],
    end: [...closed, '0 A reads'],
    says: bare,
    ...relaysOnly,
  },
  'a close has taken the stop away, and is refused': {
    cause: [protectedLong, ...failing('500'), '0 A close'],
    end: closed,
    says: bare,
    // Its relay cancels only once it closes.
    rithmic: { says: stillOpen },
  },
  'a close has taken the stop away, and isn’t executed': {
    cause: [protectedLong, halt, '0 A close'],
    end: resumed,
    says: /sans stop.* ferme-la/i,
  },
  'a close has taken the stop away, and is rejected': {
    cause: [protectedLong, halt, '0 A close', '500 reject orders'],
    end: [...resumed, '0 A close'],
    says: /sans stop.* ferme-la/i,
  },
  'the close of a touched local stop is refused': {
    cause: [locallyProtected, '3000 fail close 500 14', '0 price -12'],
    end: ['13000 price 0', '5000 price 0'],
    says: /SL local touché.* vérifie/,
    ...vevozuduOnly,
  },
  'the close of a touched local stop isn’t answered': {
    cause: [locallyProtected, '3000 fail close silence 14', '0 price -12'],
    end: ['13000 price 0', '9000 price 0'],
    says: /SL local touché.* vérifie/,
    ...vevozuduOnly,
  },
  'the close of a touched local stop isn’t executed': {
    cause: [locallyProtected, halt, '0 price -12'],
    end: resumed,
    says: /SL local touché.* vérifie/,
    ...vevozuduOnly,
  },
  'local levels see no price': {
    cause: [locallyProtected, '3000 mute 15'],
    end: passed,
    says: unwatchedLevels,
    ...vevozuduOnly,
  },
  'local levels have no session': {
    cause: [locallyProtected, ...signedOut],
    end: passed,
    says: unwatchedLevels,
    // The next read finds the session ended.
    within: 6.5,
    ...vevozuduOnly,
  },
  'local levels belong to a contract that the chart has left': {
    cause: [locallyProtected, '3000 A roll', '0 B roll'],
    end: ['8000 elsewhere sell 2'],
    says: unwatchedLevels,
    ...vevozuduOnly,
  },

  // Orders that would open a position, or have done so
  'exits rest for more than a part has left': {
    cause: [protectedLong, '4000 A leave 1'],
    end: closed,
    says: tooLarge,
  },
  'exits rest for more than a sale elsewhere has left': {
    cause: [protectedLong, '4000 elsewhere sell 1'],
    end: closed,
    says: tooLarge,
  },
  'exits are as large as the order that has turned the position': {
    cause: ['4000 A buy 1', '4000 A sell 2 tp=80 sl=60'],
    end: closed,
    says: tooLarge,
    // The relays refuse that order.
    ...vevozuduOnly,
  },
  'they are, though that order was filled in parts': {
    cause: ['0 parts 1', '0 slow 10', '4000 A buy 2', '4000 A sell 4 tp=80 sl=60'],
    end: closed,
    says: tooLarge,
    ...vevozuduOnly,
  },
  'exits are too large, though contracts have come since with exits of their own': {
    cause: ['4000 A buy 4 sl=80', '3500 A leave 2', '1000 A buy 3 sl=80'],
    end: closed,
    says: tooLarge,
    ...vevozuduOnly,
  },
  'exits rest for more than a part has left of a turned position': {
    cause: [
      '4000 A buy 2',
      '4000 A leave 1',
      '4000 A leave 1',
      '5000 A sell 3 tp=80 sl=60',
      '4000 A leave 1',
    ],
    end: closed,
    says: tooLarge,
  },
  'an old stop opens a position': {
    cause: [...leftStop, '10000 price -12'],
    end: closed,
    says: openedByLeftover,
  },
  'an old stop makes a turned position larger': {
    cause: ['3000 A buy 1', '3000 A sell 1 stop=-10', '4000 A sell 2', '1000 price -12'],
    end: closed,
    says: openedByLeftover,
  },
  'it does so after a turn in parts': {
    cause: ['0 parts 1', '3000 A buy 1', '3000 A sell 1 stop=-10', '4000 A sell 2', '3000 price -12'],
    end: closed,
    says: openedByLeftover,
  },
  'an old stop opens a position in a contract that the chart has left': {
    cause: [...leftStop, '3000 A chart next', '0 B chart next', '10000 price -12'],
    end: ['8000 elsewhere buy 1'],
    says: openedByLeftover,
    vevozudu: { cause: [...leftStop, '3000 A roll', '0 B roll', '10000 price -12'] },
  },

  // What no read shows
  'a position can’t be read': {
    cause: [long, '3000 fail lists 500 15'],
    end: passed,
    says: unread,
    within: 'quiet',
  },
  'a position is on an account that is no longer listed': {
    cause: [long, '3000 unlist 15'],
    end: passed,
    says: unread,
    within: 'quiet',
    ...relaysOnly,
  },
  'a position is behind a relay or a session that has gone': {
    cause: [long, '3000 down 15'],
    end: passed,
    says: unread,
    within: 'quiet',
    vevozudu: { cause: [long, ...signedOut] },
  },
  'an entry is rejected after its acceptance': {
    cause: ['3000 spoil place rejected', '0 A buy 2 tp=400 sl=100'],
    end: ['10000 A reads'],
    says: /introuvable|n’est pas en place/,
    within: 'quiet',
  },

  // The daily pause
  'a close is asked for while the market is closed': {
    cause: [beforeOpening, alone, '0 elsewhere buy 2', '40000 A close'],
    end: ['20000 A close'],
    says: /TOUJOURS OUVERTE.*(réouverture|relance la fermeture)/,
  },
  'a group’s close is asked for while the market is closed': {
    cause: [beforeOpening, alone, '0 elsewhere buy 2', '40000 A group close'],
    end: ['20000 A group close'],
    says: /TOUJOURS OUVERTE.*(réouverture|relance la fermeture)/,
  },
  'the market closes before a close is executed': {
    cause: ['0 at 2026-03-04T16:59', alone, '40000 A buy 2', halt, '15000 A close'],
    end: ['12000 slow 0', '0 reject orders', '0 elsewhere sell 2'],
    says: stillOpen,
  },
  // It acts at the opening.
  'a daily limit is reached while the market is closed': limitInPause('daily 60 liquidate'),
  'a limit per trade is reached while the market is closed': limitInPause('limit trade 60'),

  // What a start finds
  'a start finds exits that are too large': {
    cause: [alone, protectedLong, '4000 A leave 1', '500 A reload'],
    end: closed,
    says: tooLarge,
  },
  'a start finds a position that a failed close has left open': {
    cause: [alone, long, ...failing('500'), '0 A close', '6000 A reload'],
    end: closed,
    says: stillOpen,
  },
  'a start finds it, and another position follows': {
    cause: [alone, long, ...failing('500'), '0 A close', '6000 A reload'],
    end: [...closed, '3000 price 3', '0 A buy 2'],
    says: stillOpen,
  },
  'a start finds what another program has left of it': {
    cause: [
      ...[alone, long, ...failing('500'), '0 A close'],
      ...['6000 A kill', '0 elsewhere sell 1', '2000 A open'],
    ],
    end: closed,
    says: stillOpen,
  },
  'a start finds it in lists that are late': {
    cause: [alone, '0 lag 8000', long, ...failing('500'), '0 A close', '9000 A reload'],
    end: ['12000 A close'],
    says: stillOpen,
    ...vevozuduOnly,
  },
  'a start finds a position without the stop that was refused': {
    cause: [alone, protectedLong, '1000 reject stops', '6000 A reload'],
    end: closed,
    says: bare,
  },
  'a start finds a position without the stop that a failed close took away': {
    cause: [alone, protectedLong, ...failing('500'), '0 A close', '5000 A reload'],
    end: closed,
    says: bare,
    rithmic: '–',
  },
  'a start has ended the watch of a local stop': {
    cause: [alone, locallyProtected, '3000 A reload'],
    end: closed,
    says: /SL local .* n’est plus surveillé : replace-le/,
    ...vevozuduOnly,
  },
  'a start finds what an old stop has opened while no window ran': {
    cause: [
      ...['3000 A buy 1', '1000 A sell 1 stop=-10', '4000 A kill', alone],
      ...['0 elsewhere sell 1', '3000 price -12', '3000 A open'],
    ],
    end: closed,
    says: openedByLeftover,
  },
  'an old stop makes a turned position larger after a start': {
    cause: [
      ...[alone, '3000 A buy 1', '3000 A sell 1 stop=-10', '4000 A sell 2'],
      ...['3000 A reload', '4000 price -12'],
    ],
    end: closed,
    says: openedByLeftover,
  },
};

/** What only looks like a danger, and the brokers that play it. */
export const harmless: Record<string, { lines: string[]; brokers?: string[] }> = {
  'a local stop at the opening': {
    lines: [beforeOpening, '0 elsewhere buy 1', '5000 A stop 100', '60000 price 0'],
    brokers: ['vevozudu'],
  },
  'the trader cancels the stop of his entry': {
    lines: [protectedLong, '1500 A cancel-all', '12000 price 0'],
  },
  'he cancels it in the other window': { lines: [protectedLong, '1500 B cancel-all', '12000 price 0'] },
  'a close takes the stop of an entry away in the other window': {
    lines: [protectedLong, '300 B close', '12000 price 0'],
  },
  'the close of a limit takes its time': {
    lines: [limited, '0 slow 900', long, '5000 price -40', '9000 price 0'],
  },
  'a limit closes in a contract that the chart has left': {
    lines: [limited, long, '3000 A chart next', '0 B chart next', '3000 price -40', '15000 price 0'],
    brokers: ['ibkr', 'rithmic'],
  },
  'local levels see no price for a moment': {
    lines: [locallyProtected, '3000 mute 2', '9000 price 0'],
    brokers: ['vevozudu'],
  },
  'exits and a reversal take their time': {
    lines: ['0 slow 3300', long, '9000 A leave 1', '9000 A reverse', '9000 A close', '9000 price 0'],
  },
  'the session ends just after an entry was cancelled': {
    lines: [
      limited,
      `${long} limit=-50`,
      '3000 A cancel-all',
      '100 fail sign-in 500 15',
      '0 sign-out',
      passed[0],
    ],
    brokers: ['vevozudu'],
  },
  'a reversal is refused before anything has left': {
    lines: [protectedLong, '4000 A reverse', '9000 price 0'],
    // The relays turn such a position.
    brokers: ['vevozudu'],
  },
  'a reversal is refused, since the account can’t be read': {
    lines: [long, '3000 fail lists 500 6', '0 A reverse', '15000 price 0'],
    brokers: ['ibkr', 'rithmic'],
  },
  'a close finds nothing, and an entry follows': { lines: ['3000 A close', '300 A buy 2', '9000 price 0'] },
  'the hub goes before a close is filled, and the lists are late': {
    lines: ['0 lag 8000', long, '20000 slow 1000', '0 A close', '500 hubs 1', '20000 price 0'],
    brokers: ['vevozudu'],
  },
  'the trader is flat, while lists are late and no event comes': {
    lines: ['0 lag 4000', '0 mute 20', '1000 A buy 2', '3000 A close', '20000 price 0'],
    brokers: ['vevozudu'],
  },
  'an entry with exits is still filling': {
    lines: ['0 parts 1', '1000 A buy 3 tp=400 sl=100', '9000 price 0'],
  },
  'a larger order rested before the position was turned': {
    lines: ['3000 A buy 1', '3000 A buy 2 limit=-50', '3000 A sell 2', '20000 price 0'],
  },
  'a part is left, then the position is turned': {
    lines: ['4000 A buy 2', '4000 A leave 1', '600 A sell 3', '40000 price 0'],
  },
  'a stop fills just before an entry on the other side': {
    lines: ['3000 A buy 1', '3000 A sell 1 stop=-10', '4000 price -12', '0 A sell 1', '20000 price 0'],
  },
  'an entry at a price from the other window fills just after an exit': {
    lines: ['0 calm', '300 A buy 1', '700 A leave 1', '1000 B sell 1 limit=8', '3000 price 10'],
    brokers: ['vevozudu'],
  },
  'a reversal finds that its target has closed the position, and nothing had told of it': {
    lines: ['0 lag 8000', `${long} tp=8`, '12000 mute 20', '500 price 3', '300 A reverse', '15000 price 0'],
    brokers: ['vevozudu'],
  },
};
