import type { StorageArea } from '../host';
import { scopeDatabases } from '../storage/database-scope';

/** The storage profile of a workspace: the same for the exact same text only. */
async function profileOf(email: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(email));
  return [...new Uint8Array(digest)].map(byte => byte.toString(16).padStart(2, '0')).join('');
}

/** Binds what the page stores to one user, once in the life of the page. */
export function createWorkspaceScope(storage: { useProfile(profile: string): void; local: StorageArea }) {
  let asked = false;
  let profile: string | undefined;
  return {
    get workspaceProfile() {
      return profile;
    },
    async scopeWorkspace(email: string): Promise<void> {
      if (typeof email !== 'string' || !email || asked) throw new Error('Profil Quorvantelis non valide.');
      asked = true;
      profile = await profileOf(email);
      storage.useProfile(profile);
      scopeDatabases(profile);
      // This calendar comes through a program on the trader's computer.
      await storage.local.set({ wshCalendarEnabled: false });
    },
  };
}
