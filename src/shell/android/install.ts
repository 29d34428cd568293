import { version } from '../../../package.json';
import { bridgedHosts } from '../endpoints';
import type { ExtensionHost, HostPermissions } from '../host';
import { parseAddress } from '../net/parse-address';
import { createBootStatus, whenParsed } from './boot-status';
import { androidBridge } from './bridge';
import { createFetchAndroid } from './fetch';
import { setupPageControls } from './page-controls';
import { createWorkspaceScope } from './profile';
import { isBridged } from './request-rules';
import { installFileSaving } from './save-file';
import { AndroidUtterance, createAndroidSpeech } from './speech';
import { createAndroidStorage } from './storage';

/** What the page's modules reach of the Android layer. */
export interface AndroidLayer {
  fetch: ReturnType<typeof createFetchAndroid>['fetchAndroid'];
  /** Binds everything stored to the user with this e-mail text. */
  scopeWorkspace(email: string): Promise<void>;
  /** Absent until the workspace is bound to its user. */
  readonly workspaceProfile?: string;
  /** The workspace has started. */
  ready(): void;
  fail(): void;
}

const grantedPermissions = ['storage', 'unlimitedStorage'];

/** Answers for the trader: what the native part reaches is allowed, nothing else ever is. */
async function isAllowed({ origins = [], permissions = [] }: HostPermissions): Promise<boolean> {
  return (
    permissions.every(name => grantedPermissions.includes(name)) &&
    origins.map(origin => parseAddress(origin)).every(address => address && isBridged(address))
  );
}

/** The facilities of the extension host that Android can stand in for; the others stay absent. */
function createFacilities(base: URL): Pick<ExtensionHost, 'runtime' | 'permissions'> {
  const manifest = () => ({
    name: 'Quorvantelis Android',
    version,
    manifest_version: 3,
    host_permissions: bridgedHosts().map(host => `https://${host}/*`),
    permissions: [...grantedPermissions],
  });
  return {
    runtime: {
      id: 'ca.quorvantelis.mobile',
      getManifest: manifest,
      getURL: path => new URL(path.replace(/^\/+/, ''), base).href,
    },
    permissions: {
      contains: isAllowed,
      request: isAllowed,
      getAll: async () => ({ origins: manifest().host_permissions, permissions: [...grantedPermissions] }),
    },
  };
}

/**
 * Puts the Android host behind the browser's and the extension's own facilities, so that every module runs as on the
 * desktop. Does nothing on the desktop, nor when it has already run.
 */
export function installAndroidLayer(): void {
  const bridge = androidBridge();
  const globals = globalThis as { quorvantelisAndroid?: AndroidLayer; chrome?: object };
  if (!bridge || globals.quorvantelisAndroid) return;

  const webFetch = globalThis.fetch.bind(globalThis);
  const { storage, useProfile } = createAndroidStorage(bridge, {
    local: localStorage,
    session: sessionStorage,
  });
  globals.chrome ??= {};
  Object.assign(globals.chrome, { storage, ...createFacilities(new URL('.', document.baseURI)) });

  const { fetchAndroid, androidResponse } = createFetchAndroid(bridge, webFetch);
  Object.assign(globalThis, { androidResponse, fetch: fetchAndroid });

  if (bridge.speak) {
    const { service, androidSpeechEvent } = createAndroidSpeech({
      speak: (number, text) => bridge.speak!(number, text),
      stopSpeech: () => bridge.stopSpeech?.(),
    });
    Object.assign(globalThis, { androidSpeechEvent });
    Object.defineProperties(globalThis, {
      speechSynthesis: { value: service, configurable: true },
      SpeechSynthesisUtterance: { value: AndroidUtterance, configurable: true },
    });
  }

  const status = createBootStatus();
  const scope = createWorkspaceScope({ useProfile, local: storage.local });
  globals.quorvantelisAndroid = {
    fetch: fetchAndroid,
    scopeWorkspace: scope.scopeWorkspace,
    get workspaceProfile() {
      return scope.workspaceProfile;
    },
    ready: status.ready,
    fail: status.fail,
  };

  if (bridge.saveFile)
    installFileSaving({ saveFile: (...file) => bridge.saveFile!(...file) }, webFetch, status.exported);
  status.watchErrors();
  status.say('Initialisation Android…');
  whenParsed(() => setupPageControls(bridge));
}
