import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];

/** Where macOS and Windows keep what isn't on PATH. Chromium comes first: Chrome loads no unpacked extension. */
function usualPlaces() {
  const { HOME = '', LOCALAPPDATA, PROGRAMFILES } = process.env;
  if (process.platform === 'darwin')
    return ['/Applications', join(HOME, 'Applications')].flatMap(folder =>
      ['Chromium', 'Google Chrome'].map(name => join(folder, `${name}.app/Contents/MacOS/${name}`)),
    );
  if (process.platform !== 'win32') return [];
  return [LOCALAPPDATA, PROGRAMFILES, process.env['PROGRAMFILES(X86)']]
    .filter(Boolean)
    .flatMap(folder =>
      ['Chromium', 'Google/Chrome'].map(name => join(folder, name, 'Application/chrome.exe')),
    );
}

/** The path of an installed Chromium: the CHROMIUM setting, else one on PATH, else one in its usual place. */
export function findChromium() {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .flatMap(folder => names.map(name => join(folder, name)));
  return [...onPath, ...usualPlaces()].find(existsSync);
}

// The pages behind the address bar: every window would load them, for two seconds of processor time.
const addressBar = ['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup', 'WebUIOmniboxFullPopup'];

// Chromium heeds only the last list of features: this one has to repeat what Playwright switches off.
const unwanted = [
  'AimEnabled',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
  'TcpPortRandomizationWin',
  'ThirdPartyStoragePartitioning',
];

/** How tests start Chromium: no name but this machine's leads anywhere. */
export const launchOptions = {
  executablePath: findChromium(),
  args: [
    '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost, EXCLUDE *.localhost',
    `--disable-features=${[...addressBar, ...unwanted].join()}`,
  ],
};
