import { type OverlayKind, overlayKinds } from '../../chart/controls/overlay-kinds';
import type { Frame } from '../../market-time/types';
import { appendElement, waveSettingsControl } from './cells';

const zones = 'Zones actives confirmées sur les bougies de cette unité.';
const orderBlocks = 'Dernière bougie opposée avant une clôture hors des six bougies précédentes.';

/** What an overlay is, where its name doesn't say it. */
export const overlayTitles: Partial<Record<OverlayKind, string>> = {
  Médiane:
    'Médiane glissante des clôtures, 20 bougies par défaut. Période réglable pour chaque unité dans Indicateurs par unité.',
  VWAP: 'Prix moyen pondéré par le volume depuis l’ouverture de cette unité.',
  FVG: zones,
  IFVG: zones,
  'Bullish Order Block': orderBlocks,
  'Bearish Order Block': orderBlocks,
  BOS: 'Break of Structure · clôture au-delà d’un pivot dans le sens de la structure.',
  CHoCH: 'Change of Character · clôture qui casse un pivot contre la structure en cours.',
  BSL: 'Buy-Side Liquidity · dernier sommet confirmé dont la liquidité reste intacte.',
  SSL: 'Sell-Side Liquidity · dernier creux confirmé dont la liquidité reste intacte.',
  'Liquidity Sweeps': 'Mèche au-delà d’un pivot et clôture de retour du côté intérieur.',
  'Lignes de tendance': 'Relie les deux derniers sommets et les deux derniers creux confirmés.',
  Régression:
    'Pente positive en vert, négative en rouge, nulle en gris. Les pointillés indiquent le prolongement.',
  'Canal H/L': 'Canal parallèle des 20 dernières bougies clôturées, avec ligne médiane.',
  'Support / Résistance': 'Niveaux de pivots répétés. Les paramètres sont dans Indicateurs par unité.',
  RSI: 'RSI de Wilder sur 14 périodes, affiché sous le graphique.',
  ADX: 'Force de tendance ADX de Wilder, 14 périodes par défaut, avec +DI/−DI sous le graphique. Réglages par unité.',
  Stochastique:
    'Stochastique lent 14/3/3 : %K et %D sur bougies clôturées. Périodes réglables par unité ; repères 20/80, sans vote automatique sur le biais.',
  'TTM Squeeze':
    'TTM Squeeze 20 : compression Bollinger/Keltner et momentum, sur les bougies clôturées de cette unité.',
  'Figures chartistes': 'Choisis les figures à tracer pour cette unité dans Indicateurs par unité.',
  'Chandeliers japonais': 'Encadre les figures de chandeliers de cette unité sur le graphique.',
};

/** The menu in which the trader picks what the chart draws for a unit. */
export interface OverlayMenu {
  /** What is ticked. */
  readonly chosen: ReadonlySet<OverlayKind>;
  /** Ticks or unticks a box without telling anybody. */
  show(kind: OverlayKind, chosen: boolean): void;
  /** Ticks or unticks a box as the trader does. */
  choose(kind: OverlayKind, chosen: boolean): void;
  /** Hears of every choice. */
  onChoice(listener: (kind: OverlayKind, chosen: boolean) => void): void;
}

/**
 * Appends the menu of a unit. Its boxes are built when it first opens: those of all units are half the fields of the
 * page.
 */
export function buildOverlayMenu(parent: Element, { key, label }: Frame): OverlayMenu {
  const menu = appendElement(parent, 'details', 'unit-overlay-menu');
  // Menus of one name close each other: none covers the next row's.
  menu.setAttribute('name', 'unit-overlay-menu');
  const summary = appendElement(menu, 'summary');
  summary.textContent = 'Options';
  summary.setAttribute('aria-label', `Options du graphique · ${label}`);
  const chosen = new Set<OverlayKind>();
  const boxes = new Map<OverlayKind, HTMLInputElement>();
  const listeners: ((kind: OverlayKind, chosen: boolean) => void)[] = [];

  function show(kind: OverlayKind, isChosen: boolean): void {
    if (isChosen) chosen.add(kind);
    else chosen.delete(kind);
    const box = boxes.get(kind);
    if (box) box.checked = isChosen;
  }
  function choose(kind: OverlayKind, isChosen: boolean): void {
    if (chosen.has(kind) === isChosen) return;
    show(kind, isChosen);
    for (const listener of listeners) listener(kind, isChosen);
  }

  function buildBoxes(): HTMLElement {
    const list = appendElement(menu, 'div', 'unit-overlay-choices');
    for (const kind of overlayKinds) {
      const choice = appendElement(list, 'label', 'chart-overlay-toggle');
      const title = overlayTitles[kind];
      if (title) choice.title = title;
      const input = appendElement(choice, 'input');
      input.type = 'checkbox';
      input.checked = chosen.has(kind);
      input.setAttribute('aria-label', `Afficher ${kind} · ${label} sur le graphique`);
      input.addEventListener('change', () => choose(kind, input.checked));
      choice.append(kind);
      waveSettingsControl(choice, kind, key);
      boxes.set(kind, input);
    }
    return list;
  }
  let list: HTMLElement | undefined;
  menu.addEventListener('toggle', () => {
    if (!menu.open) return;
    list ??= buildBoxes();
    // The table scrolls in a frame of its own, which would hide the end of a menu near its lower edge.
    list.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  });
  return { chosen, show, choose, onChoice: listener => void listeners.push(listener) };
}
