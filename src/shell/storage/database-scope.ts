/**
 * Gives every database that this page, or this worker, opens or deletes from now on a name of the workspace's own.
 * A worker has a database service of its own: name it after `androidLayer()?.workspaceProfile`, and call this there with its
 * name when it has one.
 */
export function scopeDatabases(profile: string): void {
  const service = globalThis.indexedDB as IDBFactory | undefined;
  if (!service) return;
  const open = service.open.bind(service);
  const deleteDatabase = service.deleteDatabase.bind(service);
  const databaseName = (name: string) => `quorvantelis-${profile}-${name}`;
  service.open = (name, ...version) => open(databaseName(name), ...version);
  service.deleteDatabase = name => deleteDatabase(databaseName(name));
}
