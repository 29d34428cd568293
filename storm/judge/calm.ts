import type { Eyes } from './eyes';

/** An alarm may come so many ms before the danger that it is about counts as one here. */
const patience = 2000;

/** On a day on which nothing goes wrong nothing rings, unless the trader has brought a danger about himself. */
export function judgeCalm({ court, now, breach, wasInDanger }: Eyes) {
  return () => {
    if (!court.rules.isCalm) return;
    for (const { name, alarms } of court.windows)
      for (const { time, text } of alarms)
        if (now() - time > patience && !wasInDanger(time))
          breach('alarm', `${name} rang on a calm day: ${text}`);
  };
}
