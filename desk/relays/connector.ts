/*
 * Answers the messages that a page would send to a desktop connector, choosing by their action.
 * The running relays live in the shared relay state, while the two Rithmic sign-ins are held in
 * this closure. Actions that connect start a relay where one is needed and then build their answer
 * from the map of running relays, so the start has to come before the answer. Refusals are
 * returned as messages, not thrown.
 */
import { demoRithmicLogin } from '../demo/rithmic-login';
import type { ServiceWorld } from '../world';
import { type RelayState, relayPorts, relayVersion } from './state';

type Message = Record<string, unknown>;

const refuse = (error: string) => ({ ok: false, error });

/** The desktop connector: it starts the relays and tells their codes. */
export function createConnector({ faults }: ServiceWorld, state: RelayState, ctraderSession: () => Message) {
  /** The Rithmic sign-in that Windows keeps, and the one that runs. */
  let remembered: Message | undefined;
  // Replaced by each accepted sign-in. Forgetting the remembered one leaves it alone; a reset
  // clears both.
  let active: Message | undefined;
  faults.onAction(action => {
    if (action === 'resetConnector') remembered = active = undefined;
  });

  // Starts nothing: it reads the code of the relay on the provider's port and refuses if none runs
  // there.
  const session = (provider: 'ibkr' | 'rithmic', more: Message = {}) => {
    const port = relayPorts[provider];
    const relay = state.running.get(port);
    return relay ? { ok: true, provider, port, code: relay.code, ...more } : refuse('Aucun relais actif.');
  };

  function connectRithmic({ username, system, password, remember, orders }: Message) {
    const isKnown = remembered?.username === username && remembered?.system === system;
    // The password "refuse" plays a rejected sign-in. Any other text is accepted, and an empty
    // password leans on the remembered user and system.
    if (password === 'refuse' || (!password && !isKnown)) return refuse('Identifiants Rithmic refusés.');
    active = { username, system, orders };
    // Without the wish to remember, an earlier remembered sign-in stays as it was.
    if (remember) remembered = active;
    // With no relay running the left side is undefined, which differs from true and false alike,
    // so one is started. A relay that already has the right setting goes on undisturbed.
    if (state.running.get(relayPorts.rithmic)?.orders !== (orders === true))
      state.start(relayPorts.rithmic, { orders: orders === true });
    return session('rithmic');
  }

  function connectIbkr({ mode, orders }: Message) {
    const known = state.running.get(relayPorts.ibkr);
    // A running relay with the same mode and orders is kept. For a new one, any mode but "live"
    // becomes paper, and orders need a real true.
    if (known?.mode !== mode || known?.orders !== orders)
      state.start(relayPorts.ibkr, { mode: mode === 'live' ? 'live' : 'paper', orders: orders === true });
    return session('ibkr');
  }

  // Takes the relay on this port or starts one without options, and reports orders as off.
  function readOnly(port: number, more: Message) {
    const { code, mode } = state.running.get(port) ?? state.start(port);
    return { ok: true, provider: 'ibkr', port, orders: false, mode, code, ...more };
  }

  return (message: Message): Message | undefined => {
    // No answer at all stands for a connector that isn't there, so this comes before any state is
    // touched.
    if (faults.relays.noConnector) return undefined;
    // Only the installation with the demo keys asks for this name.
    if (message.username === demoRithmicLogin.username) remembered ??= demoRithmicLogin;
    switch (message.action) {
      case 'connect':
        return message.provider === 'rithmic' ? connectRithmic(message) : connectIbkr(message);
      // Only asks for a session that exists. The user, or for IBKR the mode and orders, must match
      // what runs, or the page would get the code of another session.
      case 'relay-session': {
        if (message.provider === 'rithmic')
          return active?.username === message.username ? session('rithmic') : refuse('Aucun relais actif.');
        const relay = state.running.get(relayPorts.ibkr);
        const isSame = relay?.mode === message.mode && relay?.orders === message.orders;
        return isSame ? session('ibkr') : refuse('Aucun relais actif.');
      }
      case 'connect-ibkr-chart':
        // A relay that runs already keeps its mode and orders; the chart just shares it.
        if (!state.running.has(relayPorts.ibkr)) state.start(relayPorts.ibkr);
        return session('ibkr');
      case 'status':
        // The remembered sign-in is spread first, so the fields named after it win. If there is
        // none, the spread adds nothing.
        return {
          ok: true,
          ...remembered,
          remembered: remembered !== undefined,
          active: active !== undefined,
          activeUsername: active?.username,
          activeSystem: active?.system,
          activeOrders: active?.orders,
        };
      case 'forget-rithmic':
        remembered = undefined;
        return { ok: true };
      case 'update-ibkr':
        // An update ends the faults of an outdated relay, but leaves any other press fault in
        // place. The relay then starts again with the settings it had.
        faults.relays.old = false;
        if (faults.press.relay === 'too-old') faults.press.relay = 'sound';
        state.start(relayPorts.ibkr, state.running.get(relayPorts.ibkr));
        return session('ibkr', { deferred: false });
      case 'connect-ibkr-charts-readonly':
        return readOnly(relayPorts.charts, { relayVersion: relayVersion.current });
      case 'connect-ibkr-replay-readonly':
        return readOnly(relayPorts.replay, { replayOnly: true });
      case 'connect-ctrader':
      case 'ctrader-session':
        return ctraderSession();
      default:
        return refuse('Action inconnue.');
    }
  };
}
