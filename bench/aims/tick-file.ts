/*
 * Writes a made-up tick file for one contract, imports it through the replay dialog, then loads
 * stretches of it. The load of the first day is the anchor for that of the last: the closer the
 * two, the less the place in the file matters. The longer loads are only printed.
 */
import { closeSync, openSync, statSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { calendarDay, globexSession, minute } from '../../src/market-time/time/clock';
import { nyInputTime } from '../../src/market-time/time/wall-time';
import { fileLeadRange } from '../../src/replay/data/replay-contract';
import { withFileWindow } from './file-window';
import { type Job, type Measuring, seconds } from './job';

const { start, end } = fileLeadRange('NQ2025Z')!;

/** A whole contract with a trade every so many ms. */
function writeContract(path: string, step: number): void {
  const file = openSync(path, 'w');
  // Prices are counted in quarter points, so this start is 25000.00 and each trade moves by one
  // tick at most.
  let ticks = 100_000;
  for (let time = start; time < end; time += minute) {
    if (!globexSession(time).open) continue;
    // The stamp stops at the minute, in New York time; the inner loop adds the seconds.
    const stamp = nyInputTime(time).replace('T', ' ');
    let lines = '';
    // A step of 180 ms gives 334 lines a minute, the last at 59.940 s, and a step of 20 s gives
    // three.
    for (let at = 0; at < minute; at += step) {
      ticks += Math.round(Math.random() * 2 - 1);
      // With 1260 ms and 100001 ticks the line ends in ":01.260,25000.25,1"; the padding keeps two
      // digits before the point.
      lines += `${stamp}:${(at / 1000).toFixed(3).padStart(6, '0')},${(ticks / 4).toFixed(2)},1\n`;
    }
    // Writing minute by minute keeps only one minute's text in memory, however large the file
    // becomes.
    writeSync(file, lines);
  }
  closeSync(file);
}

/** Imports a tick file of 1 GB, and loads days from its start, from its end and all of it. */
export const measureTickFile = ({ pages, isSmall }: Measuring): Promise<Job[]> =>
  withFileWindow(pages, async ({ page, folder, measure, readAlone }) => {
    const path = join(folder, 'ENQ_2025Z.txt');
    writeContract(path, isSmall ? 20_000 : 180);
    const size = `${(statSync(path).size / 1e9).toFixed(2)} GB`;
    const open = () => page.locator('#open-local-replay').dispatchEvent('click');
    await open();
    await page.getByText('Importe un fichier TXT').waitFor();
    const alone = await readAlone(path);
    const imported = await measure(`Import of ${size}`, async () => {
      await page.setInputFiles('#replay-tick-files', path);
      await page.getByText('Ticks détectés').waitFor();
    });

    async function load(name: string, duration: string, from = start): Promise<number> {
      // A load ends with the dialog hidden, so each one has to open it again.
      await open();
      await page.fill('#replay-start', nyInputTime(from));
      await page.selectOption('#replay-duration', duration);
      return measure(`Load and start of ${name}`, async () => {
        await page.click('#replay-load-button');
        await page.locator('#replay-dialog').waitFor({ state: 'hidden' });
      });
    }
    // The durations are in minutes: 1440 is one day and 14400 is ten.
    const first = await load('the first day', '1440');
    // The contract ends on a Sunday evening: this is its last Friday.
    const last = await load('the last day', '1440', end - 3 * calendarDay);
    await load('10 days', '14400');
    await load('65 days', 'roll');
    return [
      {
        job: `Replay of one day from the end of a tick file of ${size}`,
        anchor: `a day at its start: ${seconds(first)}`,
        now: seconds(last),
        aim: '1.5 s',
      },
      {
        job: 'Import of that file',
        anchor: `reading alone: ${seconds(alone)}`,
        now: seconds(imported),
        aim: '6 s',
      },
    ];
  });
