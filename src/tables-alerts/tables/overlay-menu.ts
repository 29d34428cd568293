import { type OverlayKind, overlayKinds } from '../../chart/controls/overlay-kinds';
import type { Frame } from '../../market-time/types';
import { appendElement, waveSettingsControl } from './cells';

const zones = 'Zones actives confirmées sur les bougies de cette unité.';
const orderBlocks = 'Dernière bougie opposée avant une clôture hors des six bougies précédentes.';

const titles: Partial<Record<OverlayKind, string>> = {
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

/** The box that draws one kind of overlay of a unit on the chart. */
export interface OverlayToggle {
  kind: OverlayKind;
  input: HTMLInputElement;
}

/** Appends the menu in which the trader picks what the chart draws for a unit. */
export function buildOverlayMenu(parent: Element, { key, label }: Frame): OverlayToggle[] {
  const menu = appendElement(parent, 'details', 'unit-overlay-menu');
  // Menus of one name close each other: none covers the next row's.
  menu.setAttribute('name', 'unit-overlay-menu');
  const summary = appendElement(menu, 'summary');
  summary.textContent = 'Options';
  summary.setAttribute('aria-label', `Options du graphique · ${label}`);
  const list = appendElement(menu, 'div', 'unit-overlay-choices');
  // The table scrolls in a frame of its own, which would hide the end of a menu near its lower edge.
  menu.addEventListener('toggle', () => {
    if (menu.open) list.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  });
  return overlayKinds.map(kind => {
    const choice = appendElement(list, 'label', 'chart-overlay-toggle');
    const title = titles[kind];
    if (title) choice.title = title;
    const input = appendElement(choice, 'input');
    input.type = 'checkbox';
    input.setAttribute('aria-label', `Afficher ${kind} · ${label} sur le graphique`);
    choice.append(kind);
    waveSettingsControl(choice, kind, key);
    return { kind, input };
  });
}
