/** Runs that once broke the rule, and what went wrong. `npm run storm` prints new ones in this form. */
export const knownRuns: Record<string, [what: string, lines: string[]][]> = {
  vevozudu: [
    [
      'nobody told that a close without an answer had left a position open which the lists didn’t show yet',
      [
        ...['0 lag 4000', '0 mute 5', '0 B sell 2 stop=-5', '0 spoil close 429 done', '0 A group buy 2'],
        '100 B close',
      ],
    ],
    [
      'an entry exceeded the cap right after a reload: the lists had yet to show the order before it',
      ['0 contracts 2', '0 lag 4000', '0 B sell 1', '100 B reload', '100 B sell 2'],
    ],
    [
      'the judge wanted a word on a doubled order while there was no session to read it',
      ['0 repeat', '0 B buy 3 tp=80 sl=40', '0 fail sign-in 500 3', '10 sign-out'],
    ],
    [
      'a window that had just started took its first look at a lost account for a look at a visible one',
      ['3000 A group buy 2', '100 B kill', '0 B open', '100 fail lists silence 12', '0 sign-out'],
    ],
    [
      'the line on a lost stop left the screen for seconds when the computer’s clock was set back',
      ['700 A sell 1 tp=40 sl=40 local', '900 A reload', '1400 fail lists 500 40', '0 clock -7'],
    ],
    [
      'a doubled order was told a second late, since the search for it waited after the session had come back',
      ['0 A group sell 2', '0 hubs 30', '0 repeat', '1400 sign-out', '0 fail sign-in late3000 20'],
    ],
    [
      'two windows together exceeded the cap: the later had not heard yet of the order before it',
      ['0 contracts 2', '0 A group sell 1', '20 B group sell 2'],
    ],
    [
      'nobody told that an exit had turned a position which a limit had opened',
      [
        ...['0 lag 1500', '700 A sell 3 limit=1 tp=40 sl=40', '0 price 6', '700 B group buy 2'],
        ...['700 hubs 10', '700 A group buy 2', '5000 price 0', '9000 price 0'],
      ],
    ],
    [
      'the judge took a close beside a slow sale for an entry over the cap',
      ['0 contracts 1', '0 A group buy 1', '0 parts 1', '700 lag 4000', '0 A group sell 2', '100 A close'],
    ],
    [
      'a whole position had left, and late lists made a partial exit of it: its cancelled orders rang',
      ['0 calm', '0 way 150', '0 lag 1000', '1000 A buy 3', '2400 A buy 2 tp=40 sl=40', '700 A close'],
    ],
    [
      'an account whose close was done could not be left again while another one of the group was silent',
      ['1000 hush 12', '0 B group close', '700 A idea buy', '700 B group sell 1'],
    ],
    [
      'a part left while its entry was still filling: nobody told that the exits were too large',
      ['0 parts 1', '0 A buy 3 tp=80 sl=40', '700 A sell 1', '3000 deaf 3'],
    ],
    [
      'a window went on with the session of another, which had ended as well: a doubled order was told late',
      [
        ...['100 way 200', '100 repeat', '3000 sign-out', '3000 mute 5', '10 B renew'],
        ...['1400 B buy 1 tp=400 sl=60 local', '700 A group close', '1000 sign-out'],
      ],
    ],
    [
      'an order that the browser had sent twice was told late, since the search for it had met the end of a session',
      ['0 repeat', '0 B sell 1', '0 deaf 40', '1000 sign-out'],
    ],
    [
      'an entry at a price passed for the doing of the exit before it',
      ['0 calm', '300 A buy 1', '700 A leave 1', '1000 A sell 1 limit=8', '0 price 10'],
    ],
    [
      'nobody told that an old target had opened a position just as the session ended',
      [
        ...['0 B idea sell', '700 price -6', '0 fail sign-in 500 20', '0 A leave 1', '100 price -12'],
        ...['0 sign-out', '1000 A close'],
      ],
    ],
    [
      'an exit without anything left to take rang while the lists still showed the last order',
      [
        ...['0 calm', '0 way 150', '0 lag 300', '0 slow 200', '0 A sell 2', '3000 A sell 1'],
        ...['1400 A leave 1', '0 A leave 3', '0 A buy 1'],
      ],
    ],
    [
      'nobody told that the exit of a touched local stop had left late and got no answer',
      [
        ...['0 A buy 1 tp=400 sl=24 local', '3000 hubs 10', '0 fail lists silence 20'],
        ...['0 fail close silence 20', '0 price -10', '9000 A close', '9000 price 0'],
      ],
    ],
    [
      'an exit that left a new position to an older close was forgotten',
      [
        ...['0 lag 1500', '100 B buy 2', '1000 hubs 10', '0 A close', '0 B close', '1000 A buy 1'],
        '50 B close',
      ],
    ],
    [
      'the judge took the order of an idea for one of a group',
      ['0 A group sell 1', '0 A idea sell', '6000 price 0'],
    ],
    [
      'an entry right after a close passed for an exit that had failed',
      ['0 calm', '0 lag 1000', '0 slow 200', '0 A buy 3', '3000 A close', '1000 A sell 1', '9000 A close'],
    ],
    [
      'a target that was reached at once passed for an old order that had opened the position',
      ['0 calm', '0 lag 300', '0 slow 200', '3000 A buy 1 tp=20 sl=40', '800 price 6', '9000 price 0'],
    ],
    [
      'a position that was entered right after a stop passed for its doing',
      ['0 calm', '0 B sell 1 tp=40 sl=40', '900 price 11', '300 A buy 1 tp=40 sl=40', '9000 A close'],
    ],
    [
      'what one window entered passed for the doing of an exit from another',
      ['0 calm', '0 A sell 3', '3000 A leave 1', '1000 A leave 2', '9000 B buy 3', '9000 A close'],
    ],
    [
      'no close left after VevozudU had ended the session',
      ['0 A buy 1 tp=40 sl=40', '3000 sign-out', '100 A close', '4000 A close', '9000 price 0'],
    ],
    [
      'a touched local stop waited for the next look at an ended session',
      ['0 A buy 1 tp=400 sl=24 local', '3000 sign-out', '0 price -10', '9000 price 0'],
    ],
    [
      'the judge wanted an exit while no session could be had',
      [
        '0 A buy 2 tp=400 sl=60 local',
        '800 sign-out',
        '0 fail sign-in 500 40',
        '0 price -18',
        '11000 B close',
      ],
    ],
    [
      'stops that were cancelled for a close already on its way passed for missing ones',
      ['0 calm', '0 slow 200', '300 B sell 1 tp=40 sl=40', '1200 A buy 1', '300 A close'],
    ],
    [
      'an exit from a position that had just been closed passed for one that had failed',
      ['0 calm', '0 lag 1000', '0 slow 200', '0 A sell 2', '3000 A close', '300 A buy 1 tp=40 sl=40'],
    ],
    [
      'a Market order that was to turn a position passed for a resting exit',
      ['0 calm', '0 lag 1000', '0 slow 200', '1000 A sell 2', '12000 A leave 1', '1000 A buy 3'],
    ],
    [
      'nobody told of what a close had opened that crossed another window’s order',
      ['0 lag 1000', '0 slow 200', '1000 A sell 2 tp=40 sl=40', '300 B buy 1', '0 A close'],
    ],
    [
      'nobody told of what the bracket of a sale had opened that had ended a position',
      [
        ...['0 lag 1000', '0 slow 200', '15700 A buy 1', '4000 A sell 1 tp=40 sl=40', '3000 price -11'],
        '9000 A close',
      ],
    ],
    [
      'what an entry had added beside a close was kept open by that close',
      [
        ...['0 slow 200', '3000 A buy 1', '1000 A buy 1', '100 A leave 1', '100 A leave 1'],
        '100 A sell 1 tp=40 sl=40',
      ],
    ],
    [
      'no close left while one list failed',
      ['0 A buy 1 tp=40 sl=40', '3000 fail orders 500 30', '1000 A close', '4000 A close', '4000 A close'],
    ],
    [
      'a touched local stop waited for the lists',
      ['0 A buy 1 tp=400 sl=24 local', '3000 fail lists 500 30', '1000 price -10', '18000 price 0'],
    ],
    [
      'a loss limit slept while the lists failed',
      ['0 daily 100 liquidate', '0 A buy 1', '3000 fail lists 500 30', '1000 price -150', '12000 price 0'],
    ],
    ['an order sent twice stayed unknown without the hub', ['0 repeat', '0 hubs 5', '100 A buy 1']],
    [
      'a touched local stop waited for another window’s order',
      [
        '0 A buy 1 tp=400 sl=24 local',
        '3000 spoil place silence',
        '0 B buy 1 limit=-50',
        '500 price -10',
        '10000 price 0',
      ],
    ],
    [
      'an unanswered close left the position bare, and the next click was thrown away',
      ['0 A buy 1 tp=400 sl=400', '3000 spoil close silence', '0 A close', '3000 A close', '6000 price 0'],
    ],
    ['a cap held back the way out', ['0 contracts 1', '0 A buy 1 tp=80 sl=40', '2000 A leave 1 tp=80 sl=40']],
    [
      'the bracket of an ended position opened another',
      ['0 A buy 1 tp=80 sl=40', '2000 A sell 1 limit=5 tp=80 sl=40', '2000 price 6', '2000 price 10'],
    ],
    [
      'two brackets on opposite sides',
      ['0 B sell 1 tp=400 sl=60', '0 A buy 2 limit=-1 tp=40 sl=40', '100 price -12'],
    ],
    [
      'an order that was accepted and then rejected passed for filled',
      ['0 spoil place rejected', '0 A buy 1 tp=80 sl=40', '100 B buy 1', '10000 price 0'],
    ],
    [
      'a clock set back kept a window from reading its account',
      ['0 spoil lists 500', '3000 clock -90', '0 deaf 30', '100 B buy 1', '5000 A close'],
    ],
    [
      'a way out opened a position after another window’s close',
      ['0 A buy 2', '2000 B close', '150 A leave 2'],
    ],
    [
      'a way out opened a position after the stop had filled',
      ['0 A buy 1 tp=80 sl=40', '0 lag 1000', '2000 price -11', '100 A leave 1'],
    ],
    [
      'a close in the pause took the stop away',
      ['0 at 2026-03-05T16:59', '55000 A buy 1 tp=80 sl=40', '7000 A close'],
    ],
    [
      'a failed read cost the strategy its exit',
      ['0 A arm', '0 A buy 1', '6000 spoil orders 500', '0 A signal sell', '9000 price 0'],
    ],
    [
      'a strategy added to a position of another window',
      ['0 B arm', '6000 lag 1400', '0 A sell 1', '650 B signal sell', '5000 price 0'],
    ],
    [
      'an old stop opened a position that only the hub told of',
      [
        '0 A sell 1 tp=400 sl=60',
        '100 price 12',
        '0 lag 4000',
        '0 A buy 1 tp=40 sl=40 local',
        '100 price 3',
        '2100 fail positions silence 40',
        '12000 price 0',
      ],
    ],
    [
      'a close left the bracket of a position that no list had shown yet',
      [
        ...['700 lag 1500', '700 B idea sell', '100 hubs 10', '0 B close', '710 price 12'],
        '700 B signal sell',
      ],
    ],
    [
      'nobody knew of the bracket that a close had left, until it opened a position',
      ['700 lag 1500', '0 hubs 60', '700 B sell 1 tp=40 sl=40', '100 B close', '20000 price 12'],
    ],
    [
      'no read had shown the position whose bracket stayed',
      [
        ...['0 B buy 1', '2000 B close', '5000 lag 1200', '0 hubs 60', '0 B sell 1 tp=40 sl=40'],
        ...['100 B buy 1', '20000 price 12', '7000 price 0'],
      ],
    ],
    [
      'an exit relied on a close that wasn’t enough',
      [
        ...['1000 parts 1', '100 B sell 2 limit=1', '700 price 12', '700 B buy 1 tp=40 sl=40 local'],
        '1000 B close',
      ],
    ],
    [
      'a target larger than its position opened the other side before any read',
      ['0 B sell 1', '0 A buy 3 stop=5 tp=40 sl=40', '100 price 6', '0 price 12'],
    ],
    [
      'a target larger than its position opened the other side',
      ['0 B sell 1', '0 A buy 3 stop=5 tp=40 sl=40', '100 price 6', '4000 price 12', '4000 price 0'],
    ],
    [
      'a close that waited for its fill was repeated while the hub alone told of it',
      ['0 A buy 1', '3000 slow 6000', '0 fail lists 500 15', '1000 A close', '5000 A close', '15000 price 0'],
    ],
    [
      'a refused exit was forgotten when the lists showed what stood there',
      [
        ...['0 B buy 1', '10 slow 500', '0 lag 4000', '10 B sell 3', '0 A account own'],
        ...['4000 A close', '6000 price 0'],
      ],
    ],
    [
      'a close was repeated while nobody could know that the first had yet to fill',
      [
        ...['0 A buy 1', '3000 slow 6000', '0 fail lists 500 15', '0 hubs 15', '1000 A close'],
        ...['5000 B close', '15000 price 0'],
      ],
    ],
    [
      'no limit watched the order that could open a position unseen',
      [
        ...['0 daily 60 liquidate', '0 A sell 2 stop=-5', '100 fail lists 429 40', '0 hubs 30'],
        ...['0 price -12', '3000 B account linked'],
      ],
    ],
    [
      'the same, for an order that had long been resting',
      [
        ...['0 daily 60 liquidate', '0 A sell 2 stop=-5', '6000 fail lists 500 40', '0 deaf 40'],
        ...['0 price -12', '20000 price 0'],
      ],
    ],
    [
      'the judge missed a stop that had ended with its target',
      [
        ...['0 B idea buy', '100 B buy 1 limit=-3 tp=40 sl=40', '0 price 3', '0 price -6'],
        ...['100 B buy 3 stop=2', '100 price 12'],
      ],
    ],
    [
      'the judge wanted a word on what neither a list nor the hub had told',
      [
        ...['0 deaf 12', '0 A sell 3 tp=80 sl=40', '0 B sell 1 limit=3 tp=400 sl=60', '100 price 12'],
        ...['0 fail lists silence 20', '30000 price 0'],
      ],
    ],
    [
      'the market closed while a close was reading, and the stops went without it',
      [
        ...['0 at 2026-03-05T16:59', '46600 A sell 3 tp=400 sl=60', '11000 B close'],
        '0 spoil lists silence done',
      ],
    ],
    [
      'the judge took an alarm for another whose line had more to say by its next look',
      [
        ...['0 A sell 3 stop=-5', '100 spoil close silence', '0 price -12', '0 B account own'],
        ...['1000 B close', '1000 B close'],
      ],
    ],
    [
      'a stop order took away the word on a position that an old bracket had just opened',
      [...['0 A idea buy', '100 A leave 1', '0 price 6', '100 price 6'], '100 B buy 2 stop=2 tp=80 sl=40'],
    ],
    [
      'the last read came too early for the position whose limits nobody watched',
      ['0 daily 150 block', '0 lag 1500', '0 A buy 3', '800 fail positions silence 40', '3000 A signal sell'],
    ],
    [
      'the same, after a question and with an exit that found no position',
      [
        ...['0 asks', '0 daily 150 block', '0 A sell 1', '0 lag 1500', '100 A answer yes'],
        ...['900 fail lists 500 12', '3000 A leave 1'],
      ],
    ],
    [
      'a close was refused in the window that had not sent the order, while late lists still showed it at work',
      [
        '0 slow 3000',
        '4410 lag 4000',
        '2100 deaf 20',
        '700 B buy 3 tp=80 sl=40',
        '1500 way 200',
        '8000 A close',
      ],
    ],
    [
      'a stopped position that late lists still showed counted twice for the daily limit',
      ['0 daily 60 liquidate', '0 A idea sell', '0 lag 1500', '700 price 3', '0 price 12'],
    ],
    [
      'on a half day a close after 13:00 took the stop away, and was refused',
      ['0 at 2026-11-27T12:59', '0 longest 60', '25000 A buy 1 tp=400 sl=100', '90000 price 0'],
    ],
    [
      'on a half day a close took the stop away in the last moments before 13:00',
      ['0 at 2026-11-27T12:59', '25000 A buy 1 tp=400 sl=100', '33960 A close', '9000 price 0'],
    ],
    [
      'a close at 17:00 took the stop away by a clock that was slow',
      ['0 at 2026-03-05T16:59', '51100 A idea sell', '6010 clock -7', '3000 A close'],
    ],
    [
      'the same, by a clock that was fast',
      [
        ...['0 at 2026-03-05T16:59', '48000 clock 90', '4010 hubs 2'],
        ...['3000 A buy 1 tp=400 sl=60', '4000 B close'],
      ],
    ],
    [
      'the same, by a limit that was reached then',
      [
        ...['0 at 2026-03-05T16:59', '0 daily 60 liquidate', '50000 A buy 3 tp=400 sl=60'],
        ...['5000 way 200', '1000 clock -7', '2600 price -12', '4000 price 0'],
      ],
    ],
    [
      'the judge wanted a local stop to see a price in the daily pause',
      ['0 at 2026-03-05T16:59', '47100 B sell 3 tp=40 sl=40 local', '60000 price 0'],
    ],
    [
      'a reloaded window told late of the stop that its close had lost',
      ['0 B sell 3 tp=400 sl=60', '0 spoil close code6', '100 B close', '3000 B reload'],
    ],
    [
      'an old bracket turned a position between two reads, and the hub said nothing',
      ['700 mute 20', '0 B buy 1 tp=400 sl=60', '100 B sell 2 tp=40 sl=40', '100 price -12', '8000 price 0'],
    ],
    [
      'the same, told by the hub alone while the lists failed',
      ['0 B sell 2 tp=40 sl=40', '100 B leave 1', '100 fail lists 500 40', '0 price -12', '700 A arm'],
    ],
    [
      'a close was refused for orders that only late lists still showed',
      ['0 A idea buy', '800 A close', '0 lag 4000', '710 A buy 2 tp=80 sl=40', '1000 A close'],
    ],
    [
      'the same without a hub, in another window',
      [
        ...['0 A idea buy', '800 A close', '0 lag 4000', '0 mute 40', '710 A buy 2 tp=80 sl=40'],
        ...['1000 B close', '10000 price 0'],
      ],
    ],
    [
      'a second click cancelled the close that was on its way',
      [
        ...['0 B buy 1', '0 slow 500', '3000 A buy 2 tp=400 sl=60', '10 A leave 1 tp=40 sl=40'],
        ...['100 A close', '100 A flatten'],
      ],
    ],
    [
      'an order that VevozudU said it no longer knew held up two clicks',
      [
        ...['0 B buy 1 stop=5', '100 price 12', '0 spoil cancel code2'],
        ...['3000 A sell 1 stop=-2 tp=80 sl=40', '0 B close', '100 B close'],
      ],
    ],
    [
      'a close followed Market exits that had yet to fill, and opened the other side',
      [
        ...['0 A buy 2 tp=80 sl=40', '3000 slow 3000', '0 lag 4000', '0 A leave 1', '10 A leave 1'],
        ...['10 A close', '15000 price 0'],
      ],
    ],
    [
      'a second click met another position than the first, and was refused as well',
      [
        ...['0 A sell 1 limit=1 tp=400 sl=60', '0 B sell 1 limit=3', '100 A buy 1 tp=80 sl=40'],
        ...['100 fail positions silence 12', '0 price 12', '0 A buy 2', '3000 A close', '7000 A close'],
      ],
    ],
    [
      'the clicks behind a close without an answer were thrown away',
      ['0 B sell 1 tp=400 sl=60', '100 spoil close silence', '1000 A close', '1000 A close', '0 A close'],
    ],
    [
      'the bracket of the order that had ended a position opened the next',
      ['0 A sell 1', '0 B buy 1 tp=80 sl=40', '100 price -12'],
    ],
    [
      'a close left a position that only the hub knew, and took its stop',
      [
        ...['900 A buy 3 tp=400 sl=60', '710 A sell 1', '100 B leave 1', '710 spoil close silence'],
        ...['100 A sell 1', '0 B sell 2 tp=80 sl=40', '0 lag 4000', '3000 A close'],
      ],
    ],
    [
      'an order whose rejection came before its acceptance passed for a working one',
      ['0 way 200', '0 spoil place rejected', '0 B sell 1 tp=40 sl=40', '14000 B close'],
    ],
    [
      'two resting exits at one price opened the other side while the orders couldn’t be read',
      [
        ...['0 A sell 3 tp=400 sl=60', '0 B buy 3 limit=-3 tp=40 sl=40', '100 fail orders 429 12'],
        ...['0 B buy 3 limit=-3', '100 price -12', '8000 price 0'],
      ],
    ],
    [
      'an order that was rejected after all passed for filled, since another had moved the position',
      [
        ...['0 spoil place silence done', '0 B sell 2 tp=40 sl=40', '100 spoil place rejected'],
        ...['0 A sell 1 tp=40 sl=40', '0 way 200', '1000 B close', '11000 B close'],
      ],
    ],
    [
      'the judge wanted a word on a position that the trader had just protected',
      ['0 B sell 3 tp=80 sl=40', '100 B buy 1 tp=400 sl=60', '100 price 12', '100 A kill', '10 B stop 6'],
    ],
    [
      'an event that came after the fill made a filled order work again, and closes were left to it',
      [
        ...['0 A sell 1 tp=80 sl=40 local', '0 events 500', '100 A sell 1 tp=80 sl=40'],
        ...['100 A buy 1 tp=80 sl=40 local', '100 fail lists 500 12', '3000 A close', '1000 A close'],
      ],
    ],
    [
      'a close that never left was forgotten when another stop covered its position',
      [
        ...['3000 A buy 1 tp=40 sl=40', '700 A buy 3 tp=80 sl=40', '0 B sell 1 tp=80 sl=40'],
        ...['700 B sell 1 tp=80 sl=40', '0 spoil cancel silence', '100 B buy 1 stop=2 tp=400 sl=60'],
        '1000 A close',
      ],
    ],
    [
      'the word on a position that an exit had opened went when a stop came',
      [
        ...['0 B buy 2 tp=40 sl=40', '0 way 200', '700 B sell 1 tp=80 sl=40 local', '200 price -12'],
        ...['1000 B sell 1 tp=80 sl=40', '0 A sell 1 tp=40 sl=40', '0 B leave 2'],
      ],
    ],
    [
      'a new window refused to close what late lists still hid from it',
      ['0 A kill', '0 lag 4000', '0 B buy 2', '100 A open', '6000 A close'],
    ],
    [
      'a close was left to another one, of the position before that late lists still showed',
      [
        ...['0 A buy 1 tp=40 sl=40', '100 A sell 2', '700 B buy 1 tp=80 sl=40', '0 lag 1500', '0 A sell 1'],
        ...['700 fail orders 429 12', '1000 A close', '100 A close'],
      ],
    ],
    [
      'an exit right after a close was refused, and its new position forgotten',
      ['0 B buy 3', '100 lag 4000', '3000 A close', '0 B buy 3 tp=400 sl=60', '100 A sell 1 tp=400 sl=60'],
    ],
    [
      'the judge held a price against a stop that had come after it',
      ['0 mute 20', '0 A sell 1 tp=40 sl=40 local', '0 price -12'],
    ],
    [
      'a close that came to nothing was forgotten, since the hub had once told of a flat account',
      [
        ...['0 A buy 2', '100 lag 4000', '200 B sell 2', '0 spoil cancel late3000', '100 deaf 20'],
        ...['0 A sell 3 tp=400 sl=60', '3000 A flatten', '3000 B close'],
      ],
    ],
    [
      'a close waited for one that the trader had cancelled',
      [
        ...['0 B buy 3', '100 B sell 2', '0 slow 500', '3000 B sell 1 tp=80 sl=40', '100 B leave 1'],
        ...['100 B cancel-all', '100 B close'],
      ],
    ],
    [
      'the judge took the level of an earlier position for the stop of the next',
      [
        ...['0 B sell 1 tp=80 sl=40 local', '0 spoil close late3000', '100 B buy 1 tp=40 sl=40'],
        ...['0 lag 1500', '0 A sell 1', '3000 B sell 1 tp=40 sl=40'],
      ],
    ],
    [
      'an order that had outlived a position turned the next one in silence',
      [
        ...['0 A buy 1 limit=-1 tp=400 sl=60', '0 B sell 2 stop=-2 tp=400 sl=60'],
        ...['100 A buy 2 limit=-3 tp=400 sl=60', '100 price -12', '8000 price 0'],
      ],
    ],
    [
      'an entry that had turned a position was taken for its close',
      [
        ...['0 deaf 20', '0 clock -90', '0 B cancel-all', '3000 lag 1500'],
        ...['0 B sell 1 tp=80 sl=40 local', '3000 B buy 3 tp=80 sl=40', '100 B close'],
      ],
    ],
    [
      'a close that was left to another one cancelled it',
      [
        ...['0 B sell 1', '200 slow 3000', '100 B leave 1', '100 B leave 1', '700 fail lists 500 12'],
        '1000 B close',
      ],
    ],
    [
      'a refused exit was forgotten before late lists had shown its position',
      [
        ...['0 A sell 1 tp=400 sl=60', '1000 B leave 1', '0 spoil close 500', '800 lag 1500'],
        ...['700 B flatten', '3000 B sell 1 tp=400 sl=60', '100 B buy 1 tp=40 sl=40'],
      ],
    ],
    [
      'the judge took an order that the browser had repeated for a strategy’s second entry',
      ['0 spoil place late3000 done', '0 B arm', '700 repeat', '4400 B signal buy'],
    ],
    [
      'no window watched the limits of what a killed one had opened, and nobody said so',
      ['0 daily 60 block', '3000 A buy 1', '30 fail lists 500 60', '0 hubs 60', '0 A kill', '15000 price 0'],
    ],
    [
      'a clock that was set back hid the lines on lost levels',
      ['0 A sell 2 tp=80 sl=40 local', '100 A reload', '3000 clock -7', '6000 price 0'],
    ],
    [
      'a price from before an entry reached its limit',
      [
        '0 daily 60 block',
        '0 mute 20',
        '0 price 12',
        '0 price 12',
        '0 price 6',
        '0 A idea buy',
        '3000 price 0',
      ],
    ],
    [
      'the hub told of the repeated order alone',
      ['0 repeat', '3000 spoil place late3000 done', '0 deaf 3', '0 A buy 1 tp=40 sl=40', '1000 events 500'],
    ],
    [
      'a slow clock hid the executions that explain a position',
      [
        '0 clock -90',
        '0 A buy 1 limit=-8 tp=80 sl=40',
        '0 B sell 1 stop=-5 tp=80 sl=40',
        '0 price -3',
        '0 deaf 40',
        '100 price -6',
        '0 price 12',
      ],
    ],
    [
      'a window that ended with a bare position left the others six seconds to tell of it',
      ['0 B idea sell', '800 spoil close code6', '0 A close', '700 fail positions 429 40', '0 A kill'],
    ],
    [
      'a close didn’t know of a position whose orders couldn’t be read',
      [
        ...['0 asks', '0 B buy 3 stop=5', '3000 mute 20', '0 fail orders silence 20'],
        ...['3000 A sell 2 stop=-5 tp=40 sl=40', '710 price 12', '700 price 6', '7000 A close'],
      ],
    ],
    [
      'the judge no longer knew a line that changed right after it had rung',
      [
        ...['0 B buy 1 stop=5 tp=80 sl=40', '700 price 6', '1000 A sell 2 limit=1 tp=400 sl=60'],
        ...['100 price 6', '0 fail lists 429 20', '100 price 12', '1000 A close'],
      ],
    ],
    [
      'the judge missed that a repeated order was told by an alarm, not by its answer',
      ['0 repeat', '0 spoil place code2', '0 spoil place silence done', '0 A sell 1 stop=-2'],
    ],
    [
      'the judge held a crossing exit against the cap',
      [
        ...['0 contracts 3', '0 parts 1', '0 B buy 3 tp=80 sl=40 local', '3000 price -3', '100 lag 1500'],
        ...['0 B reverse', '100 A close'],
      ],
    ],
    [
      'the judge wanted limits to be watched while the market is closed',
      [
        ...['0 at 2026-03-05T16:59', '0 daily 60 liquidate', '45700 B buy 1 tp=40 sl=40'],
        ...['0 fail lists silence 20', '10700 A close'],
      ],
    ],
    [
      'a close that was left to an order which turned the position was forgotten',
      ['0 B sell 1', '1000 slow 5000', '0 B buy 3 tp=80 sl=40', '1100 B close', '20000 price 0'],
    ],
    [
      'a slow clock hid that a close had been left to another',
      [
        ...['0 B sell 1', '1000 clock -90', '0 mute 5', '0 slow 500', '0 B buy 3 tp=80 sl=40'],
        ...['100 lag 4000', '1000 B close', '20000 price 0'],
      ],
    ],
    [
      'a dead feed left a local stop blind in silence',
      ['0 A buy 1 tp=400 sl=400 local', '8000 mute 40', '20000 price 0'],
    ],
    [
      'exits for more than a partial exit had left were forgotten by the next start',
      ['0 A buy 3 tp=400 sl=40', '2000 A leave 2', '100 A kill', '0 B kill', '1000 A open', '10000 price 0'],
    ],
    [
      'a pause on one linked account kept the other in its position',
      ['0 A buy 2', '4000 A pause 60', '500 A group sell 2', '9000 price 0'],
    ],
    [
      'a silent linked account kept the other in its position',
      ['0 A group buy 1', '4000 hush 30', '500 A group sell 1', '12000 price 0'],
    ],
    [
      'the groups of two windows passed a cap together',
      ['0 contracts 2', '0 A group buy 2', '10 B group buy 1'],
    ],
    [
      'a group’s order passed a cap beside one that another window had just sent',
      ['0 contracts 1', '0 B group sell 1', '10 A sell 1'],
    ],
    [
      'nobody told of what an old stop had opened as the market closed',
      [
        ...['0 at 2026-03-05T16:59', '48000 A buy 2 limit=-3 tp=400 sl=60', '6000 price -6'],
        ...['2110 A sell 2', '0 B buy 2 tp=80 sl=40', '3000 price -12'],
      ],
    ],
    [
      'the judge took a group’s order for the exit that had left as a close',
      ['0 A group buy 1', '700 B group sell 1', '100 B group sell 1'],
    ],
    [
      'exits were left to a close that had filled beside an entry',
      [
        ...['0 lag 1000', '0 parts 1', '0 way 200', '3000 A sell 2 tp=40 sl=40 local', '1000 A flatten'],
        ...['1500 A leave 2', '1000 A close'],
      ],
    ],
    [
      'the judge took a position that late lists still showed for the next one',
      [
        ...['1000 lag 4000', '100 A buy 1 tp=40 sl=40', '3100 parts 1', '3000 price 12'],
        ...['3000 A group buy 2'],
      ],
    ],
  ],
  ibkr: [
    [
      'nobody told of a close that had waited for its cancels in vain, since another window had added to the position',
      [
        ...['0 A buy 1 limit=-3 tp=400 sl=60', '0 price -6', '0 cancels 5000', '0 A open', '3000 A close'],
        '0 B buy 1',
      ],
    ],
    [
      'a close in the last moments before 17:00 took a stop away and was then refused',
      ['0 at 2026-03-04T16:59', '50000 B sell 2 tp=400 sl=60', '8970 B close', '30000 A open'],
    ],
    [
      'the same, where TWS takes no close beside open orders',
      [
        ...['0 at 2026-03-04T16:59', '0 lone', '0 cancels 5000', '50000 B sell 2 tp=400 sl=60'],
        ...['3000 B close', '30000 A open'],
      ],
    ],
    [
      'a limit that was reached in the last moments before 17:00 took the stops away',
      [
        ...['0 at 2026-03-04T16:59', '0 daily 60 liquidate', '0 cancels 5000', '50000 B buy 3 tp=400 sl=60'],
        ...['7000 price -12', '30000 A open'],
      ],
    ],
    [
      'an entry of a group left for the contract to which the chart had just gone on',
      ['0 A chart next', '0 A group sell 1', '0 A chart lead', '3000 price 0'],
    ],
    [
      'an order to go short passed for an exit of the position before',
      ['0 calm', '0 A buy 2', '3000 A leave 1', '3000 A leave 1', '9000 A sell 1 limit=8', '60000 A open'],
    ],
    [
      'the next position passed for one that its close had left without a stop',
      ['0 calm', '0 way 60', '3000 A sell 2 tp=40 sl=40', '9000 A close', '700 A sell 2', '6000 A open'],
    ],
    [
      'the next position passed for one whose close had done nothing',
      ['0 calm', '0 A buy 2 tp=40 sl=40', '3000 A close', '300 A buy 3', '9000 A close'],
    ],
    [
      'a position that was entered right after a close passed for one that an old order had opened',
      ['0 calm', '300 A buy 1 limit=-8', '1000 price -10', '1000 A close', '100 A sell 3', '9000 A close'],
    ],
    [
      'a window that ended while its close waited for the cancels left a bare position in silence',
      ['0 A buy 1 tp=400 sl=60', '0 B close', '0 cancels 5000', '3000 B reload'],
    ],
    [
      'no close left while the account couldn’t be read',
      ['1000 A buy 1', '3000 fail lists 500 30', '1000 A close', '4000 A close', '4000 A close'],
    ],
    [
      'a close behind a stop was refused in silence',
      ['1000 A buy 1 tp=40 sl=40', '3000 fail lists 500 30', '1000 A close', '4000 A close'],
    ],
    ['a cap held back the way out', ['1000 contracts 1', '0 A buy 1 tp=80 sl=40', '3000 A leave 1']],
    [
      'a close behind a mere cancel was thrown away',
      ['1000 A buy 1', '3000 fail lists silence 40', '0 B cancel-all', '0 B close'],
    ],
    [
      'the limit of an entry slept that no read had shown yet',
      ['1000 daily 60 block', '700 fail lists 429 20', '0 A buy 1', '6000 price 0'],
    ],
    [
      'a limit that waited for a slow cancel said so for a moment only',
      [
        '1000 daily 60 block',
        '0 B sell 3',
        '100 B stop 15',
        '0 cancels 30000',
        '100 price 12',
        '3000 B close',
      ],
    ],
    [
      'an order that a position left opened another without a word',
      [
        '1000 A buy 3 tp=400 sl=60',
        '1000 slow 3000',
        '0 A close',
        '100 A sell 3 limit=1',
        '0 price 3',
        '12000 price 0',
      ],
    ],
    [
      'a second click took away the word on a close that waited',
      [
        ...['0 A buy 3 tp=400 sl=60', '0 spoil cancel silence done', '0 spoil cancel late3000 done'],
        ...['3000 A close', '0 A sell 1 tp=400 sl=60'],
      ],
    ],
    [
      'a strategy couldn’t leave a position with a stop',
      ['1000 A buy 1 tp=40 sl=40', '3000 A arm', '6000 A signal sell', '9000 price 0'],
    ],
    [
      'an entry that TWS refused after its relay had accepted it passed for a working one',
      ['1000 spoil place rejected', '0 A buy 1 limit=-5', '16000 price 0'],
    ],
    [
      'a window ended behind its cancels, and the others said nothing while the account couldn’t be read',
      [
        ...['0 B buy 1 tp=400 sl=60', '1000 A leave 1', '0 cancels 5000', '100 fail lists cut 12'],
        ...['3000 A reload', '15000 price 0'],
      ],
    ],
    [
      'the judge took two orders of one size for the same one',
      [
        ...['0 price -12', '0 A group buy 3 limit=-8 tp=400 sl=60', '1000 B sell 2 tp=400 sl=60'],
        '0 B sell 2 limit=8',
      ],
    ],
    [
      'the judge wanted a word on a position that had come and gone between two reads',
      ['0 A sell 3 limit=1 tp=40 sl=40', '1000 B buy 2', '100 price 6', '700 price 6', '15000 price 0'],
    ],
    [
      'the same, where one position seemed to go on',
      ['0 A buy 1 tp=40 sl=40', '700 A buy 2 stop=5', '3000 price 12', '15000 price 0'],
    ],
    [
      'the judge took an exit for the entry of a group that never left',
      [
        ...['0 A sell 1', '0 spoil preview late3000 done', '100 B buy 3 tp=40 sl=40'],
        ...['10 B group buy 1 tp=400 sl=60', '0 B leave 1'],
      ],
    ],
    [
      'an exit that TWS refused was forgotten when another one had taken something off',
      [
        ...['0 A buy 3', '0 spoil close rejected done', '700 B sell 1 tp=400 sl=60', '0 A leave 2'],
        '9400 A close',
      ],
    ],
    [
      'a refused close was forgotten when an unseen reversal had filled',
      [
        ...['0 B group buy 2', '700 down 30', '0 down 3', '0 slow 500', '3000 B reverse'],
        ...['100 fail lists cut 12', '0 A kill', '3000 down 30', '10400 B close', '7000 A close'],
      ],
    ],
    [
      'a stop for a part of a position took away the word on the rest',
      [...['0 A sell 2 tp=400 sl=60', '0 spoil close rejected', '700 A group close'], '3000 B buy 1 stop=2'],
    ],
    [
      'a cancel called back the exit that was clicked just before',
      ['0 B group sell 3 tp=40 sl=40', '2310 A leave 1', '10 A cancel-all'],
    ],
    [
      'a second close took away the word on the stops that the first had cancelled',
      [
        ...['0 way 200', '0 A buy 3 tp=40 sl=40', '1000 B close', '700 cancels 30000', '0 A link'],
        '1000 A close',
      ],
    ],
    [
      'a lost close was forgotten when another window had just turned the position',
      ['1000 B buy 1', '10 A reverse', '10 spoil close silence', '0 B group close', '1000 B close'],
    ],
    [
      'the judge took an order that a close was cancelling for a stop',
      ['0 cancels 5000', '0 B group buy 2 stop=5 tp=40 sl=40', '710 B group close', '3000 A group sell 2'],
    ],
    [
      'a read that overtook an entry let its limits go unwatched',
      [
        ...['0 daily 60 liquidate', '0 way 200', '0 B cancel-all', '0 A sell 1', '700 down 30'],
        '3000 A reload',
      ],
    ],
    [
      'the judge took an order for that of a group in the same words',
      ['0 way 200', '0 B group buy 1 tp=400 sl=60', '700 B buy 1'],
    ],
    [
      'the judge wanted a word on a refused exit from a position that was closed',
      [
        ...['0 A buy 2 tp=40 sl=40', '700 A sell 1 tp=40 sl=40', '0 spoil place rejected done'],
        ...['100 A close', '8000 B close'],
      ],
    ],
    [
      'the judge lost an alarm whose line had other words by its next look',
      [
        ...['0 cancels 30000', '0 way 200', '700 B sell 1 tp=40 sl=40', '710 A buy 1'],
        ...['700 A leave 2', '800 way 10'],
      ],
    ],
    [
      'nobody told of what a bracket opened after the window that had sent a partial exit was gone',
      [
        ...['100 A buy 2 tp=40 sl=40', '1500 A leave 1', '100 price -12', '300 down 30', '1000 A kill'],
        ...['32000 price 0', '9000 price 0'],
      ],
    ],
    [
      'a part that a resting order had taken off left too large a stop in silence',
      [
        '0 A buy 2 tp=400 sl=60',
        '710 A sell 1 stop=-5',
        '3000 A kill',
        '0 B kill',
        '0 price -6',
        '1000 B open',
        '10000 price 0',
      ],
    ],
    [
      'nobody told of what a resting order had opened while no window ran',
      [
        ...['0 A buy 2 stop=2 tp=400 sl=60', '1000 B sell 1', '100 price 6', '0 B kill', '0 A reload'],
        '10000 price 0',
      ],
    ],
    [
      'a left stop opened a position in silence when no window had read of what closed the one before',
      [
        ...['0 A buy 1', '1000 A sell 1 stop=-5', '3000 A kill', '0 way 200', '0 B sell 1 limit=5'],
        ...['300 B kill', '1000 price 6', '2000 price -12', '3000 A open', '10000 price 0'],
      ],
    ],
    [
      'nobody told of limits without a watch while TWS no longer listed an account that had just bought',
      ['0 daily 60 liquidate', '0 A buy 2', '10 unlist 20', '3000 fail lists 429 40'],
    ],
    [
      'a position left the screen with its account when TWS didn’t list that for a while',
      ['700 A buy 1', '5000 unlist 12', '1000 A close', '20000 price 0'],
    ],
    [
      'a group’s close left out an account that wasn’t listed, without a word',
      ['700 A group buy 1', '5000 unlist 12', '1000 A group close', '20000 price 0'],
    ],
    [
      'a close in the next contract was called a success beside an open position',
      ['700 A buy 2', '5000 A chart next', '3000 A close', '3000 A group close', '3000 price 0'],
    ],
    [
      'a group’s close ended when the chart went back to its contract',
      ['0 A sell 1 tp=40 sl=40', '3000 B group close', '0 B chart lead'],
    ],
    [
      'a limit entry that filled at once, behind a target, passed for an old order’s doing',
      ['0 calm', '700 A sell 2 tp=40 sl=40', '3000 price -11', '700 A buy 2 limit=2'],
    ],
  ],
  rithmic: [
    [
      'an entry of a group left for the contract to which the chart had just gone on',
      ['0 A chart next', '0 A group sell 1', '0 A chart lead', '3000 price 0'],
    ],
    [
      'a close that the relay carried out late rang after it had filled',
      ['0 calm', '0 flats 3000', '3000 A buy 1', '9000 A close', '9000 price 0'],
    ],
    [
      'an order to go short passed for an exit of the position before',
      ['0 calm', '0 A buy 2', '3000 A leave 1', '3000 A leave 1', '9000 A sell 1 limit=8', '60000 A open'],
    ],
    [
      'the next position passed for one that its close had left without a stop',
      ['0 calm', '0 way 60', '3000 A sell 2 tp=40 sl=40', '9000 A close', '700 A sell 2', '6000 A open'],
    ],
    [
      'the next position passed for one whose close had done nothing',
      ['0 calm', '0 A buy 2 tp=40 sl=40', '3000 A close', '300 A buy 3', '9000 A close'],
    ],
    [
      'a reversed position passed for one that its close had opened',
      ['0 calm', '0 flats 100', '3000 A sell 2', '9000 A reverse', '1000 A close', '6000 A open'],
    ],
    [
      'an order that came after a close passed for one that it had left',
      [
        ...['0 calm', '0 flats 300', '0 A buy 1', '100 A close', '1000 B sell 1 limit=8', '1000 price 10'],
        ...['9000 A close'],
      ],
    ],
    [
      'a close of nothing wanted the next position closed',
      ['0 calm', '0 A close', '100 A sell 2', '9000 A close'],
    ],
    [
      'a partial exit that found no code for its relay was forgotten',
      ['0 B buy 2', '100 B buy 1', '10 way 200', '100 restart', '3000 B leave 1', '100 B link'],
    ],
    [
      'no close left while the account couldn’t be read',
      ['1000 A buy 1 tp=40 sl=40', '3000 fail lists 500 30', '1000 A close', '4000 A close', '4000 A close'],
    ],
    [
      'a close waited for another window’s order',
      ['1000 A buy 2', '3000 spoil place silence', '0 A buy 1 limit=-50', '1000 B close', '4000 B close'],
    ],
    [
      'a second close opened the opposite position',
      ['1000 A buy 2', '3000 flats 3000', '0 A close', '800 A close', '800 A close', '4000 price 0'],
    ],
    ['a cap held back the way out', ['1000 contracts 1', '0 A buy 1 tp=80 sl=40', '3000 A leave 1']],
    [
      'an order that a position left opened another without a word',
      [
        '1000 A buy 3 tp=400 sl=60',
        '1000 slow 3000',
        '0 A close',
        '100 A sell 3 limit=1',
        '0 price 3',
        '12000 price 0',
      ],
    ],
    [
      'a strategy in two windows turned the position',
      [
        ...['1000 A buy 1', '0 flats 3000', '3000 A arm', '0 B arm'],
        ...['6000 A signal sell', '0 B signal sell', '12000 price 0'],
      ],
    ],
    [
      'yesterday’s loss closed a position at the start of the new day',
      [
        ...['0 at 2026-03-05T17:58', '0 daily 100 liquidate', '1000 A buy 1 sl=200', '3000 price -60'],
        ...['5000 A buy 1', '120000 price 0'],
      ],
    ],
    [
      'an entry that Rithmic refused after its relay had accepted it passed for a working one',
      ['1000 spoil place rejected', '0 A buy 1 limit=-5', '16000 price 0'],
    ],
    [
      'a relay that had started again took a repeated close for a new one',
      [
        ...['1000 A buy 1', '0 flats 3000', '3000 A close', '300 restart', '0 A link', '0 B link'],
        ...['500 A close', '14000 price 0'],
      ],
    ],
    [
      'a close that never got its answer rang too late',
      ['1000 A buy 1', '3000 spoil close silence', '0 A close', '800 A close', '8000 price 0'],
    ],
    [
      'an exit from more than another had left stayed behind in silence',
      ['0 A buy 3 stop=2', '700 price 3', '3700 A leave 2', '100 B leave 2', '8000 price 0'],
    ],
    [
      'an entry filled ahead of a reversal that was still at work',
      ['0 contracts 2', '0 flats 3000', '0 A sell 1', '300 A reverse', '0 B buy 3', '5000 price 0'],
    ],
    [
      'a grouped order passed a cap beside that of another window',
      ['0 contracts 3', '0 A group buy 3', '0 B buy 1'],
    ],
    [
      'a stop that was placed beside a slow close ended the position first',
      ['700 A sell 1', '0 price 6', '100 flats 3000', '0 A leave 1', '100 A stop 6', '1000 B close'],
    ],
    [
      'a cancel called back the exit that was clicked just before',
      ['0 B group sell 3 tp=40 sl=40', '2310 A leave 1', '10 A cancel-all'],
    ],
    [
      'nobody looked for a refused entry while the account couldn’t be read',
      ['0 spoil place rejected done', '0 A buy 2 tp=40 sl=40', '100 fail lists cut 40', '9000 price 3'],
    ],
    [
      'the judge took a position in another contract for one in the strategy’s',
      ['100 A arm', '0 B chart next', '3000 B buy 1', '3000 A signal sell'],
    ],
    [
      'the judge wanted an exit from a part of a position to leave without a read',
      ['0 B group sell 3 tp=400 sl=60', '100 restart', '3000 B leave 2', '100 B leave 2'],
    ],
    [
      'no window watched the limits of what another had opened before its end',
      [...['0 daily 60 block', '0 B sell 3', '100 down 30', '0 price 12', '0 B reload'], '3000 restart'],
    ],
    [
      'a close waited for an unanswered order that had long turned the position',
      [
        ...['0 A sell 1', '100 A group buy 2 tp=40 sl=40', '0 slow 500', '100 spoil place silence done'],
        ...['0 B buy 3', '3000 A close', '8000 A close'],
      ],
    ],
    [
      'nobody told of what a bracket opened after the window that had sent a partial exit was gone',
      [
        ...['100 A buy 2 tp=40 sl=40', '100 A leave 1', '100 price -12', '0 down 30', '1000 A kill'],
        ...['32000 price 0', '9000 price 0'],
      ],
    ],
    [
      'the judge missed a late answer, which tells of the account for a while',
      [
        ...['0 daily 150 block', '0 A group sell 1 tp=40 sl=40', '100 fail lists silence 40', '0 A kill'],
        ...['0 spoil lists late3000 done', '3000 A group sell 1'],
      ],
    ],
    [
      'the judge gave a limit no time to act after the relay had come back',
      [
        ...['0 daily 60 liquidate', '0 flats 300', '0 A close', '3700 B sell 2 tp=400 sl=60', '100 price 12'],
        ...['0 A reverse', '700 price -6', '0 down 15', '7700 flats 3000', '3000 A close'],
      ],
    ],
    [
      'nobody told of what a left stop had opened while no window ran',
      [
        ...['0 A buy 1', '1000 A sell 1 limit=5', '1000 A sell 1 stop=-5', '3000 A kill', '0 B kill'],
        ...['100 price 6', '2000 price -12', '3000 A open', '10000 price 0'],
      ],
    ],
    [
      'a left stop opened a position in silence when no window had read of what closed the one before',
      [
        ...['0 A buy 1', '1000 A sell 1 stop=-5', '3000 A kill', '0 way 200', '0 B sell 1 limit=5'],
        ...['500 B kill', '1000 price 6', '2000 price -12', '3000 A open', '10000 price 0'],
      ],
    ],
    [
      'a relay that was still signing in took position, warnings and loss limit along',
      [
        ...['0 daily 60 liquidate', '700 A buy 1', '5000 restart', '0 fail preview 503 12', '300 A link'],
        ...['0 B link', '4000 price -60', '9000 A open'],
      ],
    ],
    [
      'the warnings went with an account that the relay no longer listed',
      ['0 daily 60 liquidate', '700 A buy 1', '5000 unlist 40', '12000 A close', '20000 price 0'],
    ],
    [
      'a close in the next contract was called a success beside an open position',
      ['700 A buy 2', '5000 A chart next', '1000 A close', '3000 A group close', '3000 price 0'],
    ],
    [
      'the same, when an order had just left for the other contract',
      ['0 A sell 2', '3000 A chart next', '0 B leave 1', '100 A group close'],
    ],
    [
      'the same, when the relay had not listed the account for a moment',
      ['0 A group buy 1 tp=400 sl=60', '100 unlist 3', '0 A chart next', '3000 A close'],
    ],
    [
      'a position that was entered right after a close passed for one that it had left bare',
      ['0 calm', '300 price -11', '0 A buy 1 tp=40 sl=40', '100 A close', '100 A buy 1'],
    ],
    [
      'a close behind a reversal never left when nothing showed what that had done',
      [
        ...['0 fail preview 503 40', '0 A sell 1', '100 slow 3000', '0 A reverse', '100 A cancel-all'],
        ...['0 A link', '3000 A close', '8000 A close'],
      ],
    ],
    [
      'a close waited for a reversal that had done its work',
      ['0 calm', '0 flats 300', '0 A buy 1', '100 A reverse', '100 A close'],
    ],
    [
      'a limit entry that filled at once, behind a target, passed for an old order’s doing',
      ['0 calm', '700 A sell 2 tp=40 sl=40', '300 price -11', '0 B buy 1 limit=-8'],
    ],
  ],
};
