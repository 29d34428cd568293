import { isAndroid } from '../android';
import { dissolveMenus } from '../layout/menus';
import { $ } from '../lookup';
import { makeElement } from '../make-element';
import { setupAndroidOrderBar } from './android-order-bar';
import { keepInFront } from './front-notices';
import { makeNavigation } from './navigation';
import { showArmedChart, showLeftChart } from './places';
import { keepPositionInReach } from './position-row';
import { followSizes } from './sizes';
import { chartToolGroups, groupTools, shortcutGroups } from './tool-groups';
import { keepTypedPriceInSight } from './typed-price';

/** What each entry of the menu presses. An entry whose target is missing or closed on Android isn't offered. */
const menuTargets = [
  ['Comptes VevozudU', 'open-zirivez-accounts'],
  ['Nasdaq-100', 'chart-open-nasdaq100'],
  ['Calendrier', 'chart-open-market-calendar'],
  ['Journal du marché', 'chart-market-commentary'],
  ['Nouvelles', 'chart-open-news-terminal'],
  ['Statistiques', 'chart-open-stat-menu'],
  ['Ouvrir un Replay', 'chart-open-replay'],
] as const;

/** Of the replay's controls, those that stay in sight; the others go into its options. */
const replayEssentials = new Set([
  'replay-play',
  'replay-live',
  'replay-previous-bar',
  'replay-next-bar',
  'replay-buffer-retry',
  'replay-jump-status',
  'replay-ticker-status',
  'replay-ibkr-buffer-pacing',
]);

const present = <Found>(elements: (Found | null)[]) => elements.filter(element => element !== null);

/** Rearranges the panel's page for a phone, once. Every element keeps its id, so all features find theirs. */
export function setupAndroidMobile(page: Document): void {
  const find = (id: string) => page.getElementById(id);
  const workspace = page.querySelector<HTMLElement>('[data-platform-workspace]');
  const viewport = find('chart-viewport');
  const quickBar = workspace?.querySelector<HTMLElement>('.chart-frame-header');
  if (!workspace || !viewport || !quickBar || find('android-mobile-nav')) return;

  leaveTerminal(page, workspace);
  const tools = makeSection(page, 'android-mobile-tools', 'Outils du graphique');
  const showTools = () => {
    tools.open = true;
    tools.scrollIntoView({ block: 'start' });
    tools.querySelector('summary')!.focus({ preventScroll: true });
  };
  const options = fillQuickBar(page, quickBar, showTools);
  const journal = find('market-commentary') as HTMLDetailsElement | null;
  if (journal) journal.open = false;
  tools.append(
    options,
    ...present([
      ...['chart-unit-menu', 'chart-viewport-controls'].map(find),
      // The logs open right under their buttons, not two screens further down.
      find('chart-bias-column'),
      ...['chart-journal-summary', 'market-commentary'].map(find),
      workspace.querySelector('.chart-shortcuts'),
    ]),
  );

  const accountRow = makeAccountRow(page, workspace);
  foldReplayOptions(page);
  // What places a level on the chart must be in sight together with it.
  const underChart = [
    'replay-controls',
    'replay-quote',
    'chart-position-controls',
    'zirivez-protection-controls',
  ];
  workspace.querySelector('.chart-canvas-viewport')?.after(...present(underChart.map(find)), tools);

  groupTools(page, options, chartToolGroups);
  const shortcuts = workspace.querySelector('.chart-shortcuts');
  if (shortcuts) groupTools(page, shortcuts, shortcutGroups);

  // What a touch on the chart will do must be read wherever the page is scrolled.
  find('page-floats')?.prepend(...present([find('replay-chart-order-status')]));

  const { menu, openMenu } = makeMenu(page, workspace, showTools);
  const footer = makeElement(page, 'footer', { id: 'android-mobile-footer' });
  setupAndroidOrderBar(page, footer);
  footer.append(makeNavigation(page, openMenu));
  const room = makeElement(page, 'div', { id: 'android-footer-room' });
  workspace.append(room, footer, menu);
  page.documentElement.dataset.androidMobile = '';
  const notices = stackNotices(page, workspace);
  const above = present([accountRow, quickBar, workspace.querySelector('.chart-plot-header')]);
  const unfolding = find('android-mobile-account')!;
  const measure = followSizes(page, { footer, above, unfolding, notices });
  keepInFront(workspace, notices, front => {
    // An alert shows over the status line, where a dialog has its way out.
    find('signal-flash')?.toggleAttribute('data-over-dialog', front?.matches('dialog') ?? false);
    measure();
  });
  keepPositionInReach(page);
  keepTypedPriceInSight();
  showArmedChart();
  showLeftChart();
}

/** One place above the candles for all that must be read, so that nothing there covers anything else. */
function stackNotices(page: Document, workspace: HTMLElement): HTMLElement {
  const notices = makeElement(
    page,
    'div',
    { id: 'android-notices' },
    ...workspace.querySelectorAll('.android-notice, #zirivez-warnings'),
  );
  workspace.querySelector('.top')?.after(notices);
  return notices;
}

/** A phone scrolls through one column: menus give up their entries, and the price stands with its account. */
function leaveTerminal(page: Document, workspace: HTMLElement): void {
  const all = (selector: string) => [...workspace.querySelectorAll(selector)];
  workspace.removeAttribute('data-terminal');
  workspace.querySelector('.chart-shortcuts')?.append(...all('#window-menu'));
  workspace.querySelector('.chart-column')?.prepend(...all('.chart-market-summary'));
  dissolveMenus(workspace);
  for (const sheet of all('.menu')) sheet.classList.remove('menu');
  page.getElementById('chart-viewport-controls')?.append(...all('#chart-fullscreen-page'));
  // A jump to a table needs the true heights of those above it.
  const tables = page.getElementById('drawer');
  tables?.addEventListener('reveal', () => tables.toggleAttribute('data-whole', true));
  workspace
    .querySelector('.chart-frame-header')
    ?.append(...all('.chart-options > :not(#chart-unit-menu, #chart-viewport-controls)'));
}

function makeSection(page: Document, id: string, title: string): HTMLDetailsElement {
  return makeElement(page, 'details', { id, className: id }, makeElement(page, 'summary', {}, title));
}

/** Leaves contract and unit in the chart's control bar. Gives back the group that holds the rest. */
function fillQuickBar(page: Document, bar: HTMLElement, showTools: () => void): HTMLElement {
  const options = makeElement(page, 'div', {
    className: 'android-mobile-chart-options chart-frame-header',
  });
  const rename = (id: string, text: string) => {
    const button = page.getElementById(id);
    if (button) button.textContent = text;
    return button;
  };
  rename('chart-forecast-toggle', 'Forecast');
  rename('chart-journal-predictions-toggle', 'Prévision du Journal');
  rename('chart-data-feed-connect-inline', 'Relancer le flux');
  const fullscreen = rename('chart-fullscreen', 'Agrandir');

  bar.classList.add('android-mobile-quick');
  const symbol = page.getElementById('symbol')?.closest('label');
  symbol?.classList.add('android-mobile-symbol');
  for (const child of [...bar.children])
    if (child !== symbol && !['chart-frame-field', 'chart-data-feed-inline-field'].includes(child.id))
      options.append(child);
  if (fullscreen) options.append(fullscreen);
  if (symbol) bar.prepend(symbol);

  const preferences = makeElement(page, 'button', {
    type: 'button',
    id: 'android-mobile-preferences',
    textContent: 'Réglages',
  });
  preferences.addEventListener('click', showTools);
  bar.append(preferences);
  return options;
}

/** The row above the chart that says which account trades and how it stands, and the section with the details. */
function makeAccountRow(page: Document, workspace: HTMLElement): HTMLElement {
  const section = makeSection(page, 'android-mobile-account', 'Solde et gestion du risque');
  section.append(...present(['zirivez-pnl', 'ibkr-pnl', 'replay-pnl'].map(id => page.getElementById(id))));
  workspace.querySelector('.chart-market-summary')?.append(section);

  const amount = (label: string, id: string) =>
    makeElement(page, 'span', {}, `${label} `, makeElement(page, 'output', { id, textContent: '—' }));
  const account = makeElement(page, 'button', {
    type: 'button',
    className: 'android-account-action',
    textContent: 'Compte',
    hidden: true,
  });
  account.addEventListener('click', () => {
    section.open = !section.open;
    if (section.open) section.scrollIntoView({ block: 'nearest' });
  });
  const row = makeElement(
    page,
    'div',
    { id: 'android-mobile-account-row' },
    ...present(
      ['chart-account-anchor', 'zirivez-chart-account-field', 'open-zirivez-accounts'].map(id =>
        page.getElementById(id),
      ),
    ),
    makeElement(page, 'p', { id: 'android-account-scope', textContent: 'Compte simulé', hidden: true }),
    makeElement(
      page,
      'p',
      { className: 'android-account-pnl', hidden: true },
      amount('Réalisé', 'android-account-realized'),
      amount('Latent', 'android-account-open'),
    ),
    account,
    ...workspace.querySelectorAll('.account-bar'),
  );
  workspace.querySelector('.chart-plot-header')?.prepend(row);
  return row;
}

function foldReplayOptions(page: Document): void {
  const controls = page.getElementById('replay-controls');
  if (!controls) return;
  const options = makeSection(page, 'android-mobile-replay-options', 'Options du Replay');
  const speed = page.getElementById('replay-speed');
  for (const child of [...controls.children])
    if (!replayEssentials.has(child.id) && !child.contains(speed)) options.append(child);
  controls.append(options);
}

function makeMenu(page: Document, workspace: HTMLElement, showTools: () => void) {
  const menu = makeElement(page, 'dialog', { id: 'android-mobile-menu' });
  const entry = (label: string, press: () => void) => {
    const button = makeElement(page, 'button', { type: 'button', textContent: label });
    button.addEventListener('click', () => {
      menu.close();
      press();
    });
    return button;
  };
  const entries = menuTargets.map(([label, id]) => entry(label, () => $(id)?.click()));
  const close = makeElement(page, 'button', { type: 'button', textContent: 'Fermer' });
  close.addEventListener('click', () => menu.close());
  const connections = makeElement(page, 'div', {
    className: 'android-mobile-connections actions',
    role: 'group',
    ariaLabel: 'Connexions et réglages',
  });
  connections.append(...(workspace.querySelector('.top .actions')?.children ?? []));
  const expand = $('expand');
  if (expand) expand.hidden = true;

  const title = makeElement(page, 'h2', { id: 'android-mobile-menu-title', textContent: 'Menu' });
  menu.setAttribute('aria-labelledby', title.id);
  menu.append(
    makeElement(page, 'header', { className: 'options-header' }, title, close),
    makeElement(
      page,
      'div',
      { className: 'android-mobile-menu-grid' },
      ...entries,
      entry('Outils du graphique', showTools),
    ),
    connections,
  );
  return {
    menu,
    openMenu(): void {
      // What is closed here is known only once the panel has started.
      for (const [index, [, id]] of menuTargets.entries()) entries[index].hidden = $(id)?.hidden ?? true;
      menu.showModal();
    },
  };
}

if (isAndroid) setupAndroidMobile(document);
