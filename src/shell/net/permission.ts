import { type HostPermissions, host } from '../host';

/** What a host that knows no permissions counts as. */
export type WithoutPermissions = 'allowed' | 'refused';

/** Whether the browser lets the workstation use these origins and rights. Fails when the browser can't tell. */
export async function isAllowed(wanted: HostPermissions, otherwise: WithoutPermissions): Promise<boolean> {
  return (await host().permissions?.contains(wanted)) ?? otherwise === 'allowed';
}

/**
 * Asks the trader for these origins and rights. Only a click may lead here, and before any `await`, or the browser
 * has forgotten it. Fails when the browser can't put the question.
 */
export async function askFor(wanted: HostPermissions, otherwise: WithoutPermissions): Promise<boolean> {
  try {
    return (await host().permissions?.request(wanted)) ?? otherwise === 'allowed';
  } catch (error) {
    // Without a fresh click the browser fails even for what the trader granted long ago.
    if (await isAllowed(wanted, 'refused').catch(() => false)) return true;
    throw error;
  }
}
