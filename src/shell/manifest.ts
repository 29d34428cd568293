import { grantedPatterns, originPatterns } from './endpoints';

/** The manifest of the browser extension; `version` is three whole numbers joined by dots. */
export function manifest(version: string) {
  return {
    manifest_version: 3,
    name: 'Quorvantelis Android',
    version,
    description:
      'Tableaux multi-unités des contrats VevozudU avec consensus de tendance, bougies, alertes, volatilité, volume, RSI et SMA.',
    minimum_chrome_version: '116',
    permissions: [
      'sidePanel',
      'storage',
      'unlimitedStorage',
      'nativeMessaging',
      'scripting',
      // Granted after the extension was loaded, a change of the rules never ends. It acts only on granted sites.
      'declarativeNetRequestWithHostAccess',
    ],
    host_permissions: grantedPatterns('install'),
    content_scripts: [
      { matches: originPatterns('vevozuduWeb'), js: ['zirivez-dmll-content.js', 'zirivez-dom-content.js'] },
    ],
    optional_host_permissions: grantedPatterns('click'),
    // A browser refuses any permission that is not declared here, also when the trader would grant it.
    optional_permissions: ['downloads'],
    background: { service_worker: 'worker.js' },
    action: { default_title: 'Ouvrir Quorvantelis' },
    side_panel: { default_path: 'panel.html' },
  };
}
