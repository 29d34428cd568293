/*
 * Turns chosen tick files into a catalog of contract groups, lets the user pick one and holds the
 * selection that the local replay source loads from. A change of files, zone, group or typed code
 * starts a scan, which gives up the one before, builds the catalog if there is none, lists its
 * groups and searches the trades of the chosen one. `selection` is set only once a scan has got
 * through all of that, so `refusal`, `reach` and `ensureScanned` read it to tell whether files are
 * ready. `changed` hears 'began' for each scan, but 'ended' only for one that wasn't given up.
 */
import { $ } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import { offerChoices } from '../../shell/offer-choices';
import { canonicalReplayContract, fileLeadRange } from '../data/replay-contract';
import { saveReplayFiles, tickFileKey } from '../data/ticks/replay-files';
import { replayTickRange } from '../data/ticks/replay-local';
import { tickFileContract } from '../data/ticks/tick-line';
import { type TickZone, tickZones } from '../data/ticks/types';
import { showField, showLine } from './controls';
import { coverageText, type FileSelection, loadSelection, reachOf, rolloverText } from './file-selection';
import { buildCatalog, nextFileContract, type TickCatalog, type TickGroup } from './tick-catalog';
import type { ReplaySource } from './types';

const zoneKey = 'vevozudu-replay-file-zone';

/** The dialog's part for tick files: their import, their catalog and the choice of a contract. */
export function createFilePanel(changed: (step: 'began' | 'ended') => void) {
  const chooser = $<HTMLInputElement>('replay-tick-files')!;
  const groupList = $<HTMLSelectElement>('replay-tick-expiry')!;
  const typedCode = $<HTMLInputElement>('replay-custom-expiry')!;
  const associate = $<HTMLButtonElement>('replay-associate-expiry')!;
  const zoneList = $<HTMLSelectElement>('replay-tick-zone')!;
  const sayCoverage = (text: string) => showLine('replay-tick-coverage', text);
  const sayStorage = (text: string) => showLine('replay-tick-storage', text);
  const selectedGroup = () => catalog?.groups.find(({ key }) => key === groupList.value);

  // Undefined means that the next scan has to build it. A build that fails or is given up leaves
  // it undefined, so the scan after it starts over.
  let catalog: TickCatalog | undefined;
  /** The groups of the last catalog: they still hold when a new scan is given up halfway. */
  let knownGroups: TickCatalog['groups'] = [];
  let selection: FileSelection | undefined;
  let scanning: AbortController | undefined;
  /** Chosen files that the store doesn't have: they stay usable when others are chosen. */
  let unstored: File[] = [];

  async function rebuild(zone: TickZone, signal: AbortSignal): Promise<TickCatalog> {
    const chosen = [...unstored, ...chooser.files!];
    // A step that was already under way can still report after an abort. Its text is dropped, or
    // it would overwrite the lines of the newer scan.
    const whileCurrent = (say: (text: string) => void) => (text: string) => signal.aborted || say(text);
    const report = { progress: whileCurrent(sayCoverage), storage: whileCurrent(sayStorage) };
    showLine('replay-tick-remarks', '');
    const built = await buildCatalog(chosen, zone, signal, report);
    // An abort during the saving at the end of `buildCatalog` shows only here. Beyond this line
    // the shared `unstored` and the chooser change, which is for the current scan alone.
    signal.throwIfAborted();
    // Files without trades belong to no group, so they drop out of `unstored` here and aren't
    // looked at again.
    const lacking = built.groups.flatMap(({ entries }) => entries.filter(({ saved }) => !saved));
    unstored = chosen.filter(file => lacking.some(({ key }) => key === tickFileKey(file)));
    // Emptied by code, which fires no change event and so starts no further scan.
    if (built.isStored) chooser.value = '';
    showLine('replay-tick-remarks', built.remarks.join('\n'));
    return built;
  }

  function listGroups({ groups }: TickCatalog, preferred: string): void {
    const labelOf = ({ code, entries }: TickGroup) =>
      `${code ?? entries[0].file.name} · ${entries.length} fichier(s)`;
    offerChoices(
      groupList,
      groups.length ? groups.map(one => [labelOf(one), one.key]) : [['Aucun contrat disponible', '']],
    );
    // The preferred group may be gone after a rebuild. Then the first with a known contract wins,
    // and a file without one is taken only when there is nothing else.
    const group =
      groups.find(({ key }) => key === preferred) ?? groups.find(({ code }) => code) ?? groups.at(0);
    groupList.value = group?.key ?? '';
    const isUnnamed = group !== undefined && !group.code;
    showField(typedCode, isUnnamed);
    associate.hidden = !(isUnnamed && group.entries.every(({ saved }) => saved));
  }

  async function select(group: TickGroup, zone: TickZone, signal: AbortSignal): Promise<FileSelection> {
    const code = group.code ?? tickFileContract(typedCode.value);
    const range = group.range ?? fileLeadRange(code, group.last);
    // The search reads the files, so its result stays on the group, even when it found no trade.
    // It is tied to the start of the range: another typed code with another range searches again,
    // while a return to the same group doesn't.
    if (range && group.searched?.start !== range.start) {
      const files = group.entries.map(({ file }) => file);
      sayCoverage(
        `Recherche des premier et dernier trades de la période CME dans ${files.length} fichier(s)…`,
      );
      group.searched = { start: range.start, trades: await replayTickRange(files, zone, range, signal) };
    }
    return { group, zone, code, range, trades: range && group.searched?.trades };
  }

  // `afresh` drops the catalog; otherwise only the choice within it is worked out again. The
  // default for `preferred` is read at the call, before the list is refilled, which keeps the
  // current group chosen if it still exists.
  async function scan(afresh = false, preferred = groupList.value): Promise<void> {
    scanning?.abort();
    scanning = new AbortController();
    const { signal } = scanning;
    const zone = zoneList.value as TickZone;
    if (afresh) catalog = undefined;
    selection = undefined;
    showLine('replay-tick-rollover-trades', '');
    sayCoverage('Recherche des fichiers de replay…');
    changed('began');
    try {
      catalog ??= await rebuild(zone, signal);
      knownGroups = catalog.groups;
      listGroups(catalog, preferred);
      const group = selectedGroup();
      if (!group) return sayCoverage('Importe un fichier TXT ou CSV contenant des ticks valides.');
      const selected = await select(group, zone, signal);
      signal.throwIfAborted();
      selection = selected;
      sayCoverage(coverageText(catalog, selected));
      showLine('replay-tick-rollover-trades', rolloverText(selected));
    } catch (error) {
      if (!signal.aborted) sayCoverage(`Analyse impossible. ${messageOf(error)}`);
    } finally {
      // A scan that was given up gets here after `scanning` has passed to its successor or was
      // cleared by `stop`. Clearing it again would make the newer scan look finished.
      if (!signal.aborted) {
        scanning = undefined;
        changed('ended');
      }
    }
  }

  async function saveAssociation(): Promise<void> {
    const group = selectedGroup();
    if (!group) return;
    const contract = canonicalReplayContract(tickFileContract(typedCode.value), group.last);
    if (!contract) return sayStorage('Indique un contrat valide, par exemple MNQZ26 ou NQZ26.');
    associate.disabled = true;
    try {
      // The contract noted on an entry goes before the one read from its file name when the
      // catalog groups its entries. The group's key thus turns from the file's key into this
      // contract, which is why the catalog is rebuilt with the contract as the preferred key.
      await saveReplayFiles(group.entries.map(entry => ({ ...entry, contract })));
      typedCode.value = '';
      await scan(true, contract);
    } catch (error) {
      sayStorage(`Association impossible. ${messageOf(error)}`);
    } finally {
      associate.disabled = false;
    }
  }

  const storedZone = localStorage.getItem(zoneKey);
  // A missing or unknown stored zone falls back to 'NY'.
  zoneList.value = tickZones.find(zone => zone === storedZone) ?? 'NY';
  zoneList.addEventListener('change', () => {
    // Coverage is kept per zone, so the first and last trades of a group have to be worked out
    // again.
    void scan(true);
    localStorage.setItem(zoneKey, zoneList.value);
  });
  chooser.addEventListener('change', () => void scan(true));
  groupList.addEventListener('change', () => {
    // The typed code was meant for the group chosen before.
    typedCode.value = '';
    void scan();
  });
  typedCode.addEventListener('change', () => void scan());
  associate.addEventListener('click', () => void saveAssociation());

  const source: ReplaySource = {
    id: 'local',
    describe: () => '',
    // Without expiries the form hides its expiry list for this source.
    expiries: () => [],
    refusal() {
      if (selection) return undefined;
      return scanning ? 'L’analyse du fichier est en cours.' : 'Sélectionne un fichier de ticks valide.';
    },
    async load(request, signal, say) {
      if (!selection) return 'Choisis au moins un fichier TXT ou CSV pour cette échéance.';
      return loadSelection(
        selection,
        $<HTMLSelectElement>('replay-tick-instrument')!.value,
        request,
        signal,
        say,
      );
    },
  };

  return {
    source,
    reach: () => selection && reachOf(selection),
    isScanning: () => scanning !== undefined,
    /** Looks at the files, unless that is done or under way. */
    ensureScanned(): void {
      // A scan that failed leaves neither behind, so the next call tries again.
      if (!selection && !scanning) void scan();
    },
    /** Chooses the group of a key. */
    choose: (key: string) => void scan(false, key),
    /** The key of the expiry after a group's. */
    nextAfter: (key: string | undefined) => nextFileContract(knownGroups, key)?.key,
    // The scan given up here reports no 'ended', so the caller must not wait for it.
    stop(): void {
      scanning?.abort();
      scanning = undefined;
    },
  };
}
