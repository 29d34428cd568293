import { createMemo } from '../../chart/chart-input';
import type { Contract } from '../../feeds/types';
import { aggregateComparisonMinutes } from '../../market-time/candles/relay-minutes';
import { hour } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { type ComparisonPeer, leadingOilContract, selectComparisonContracts } from './comparison-contracts';
import { contractSymbol, correlationFamily } from './families';
import type { ComparisonHistory } from './history';
import {
  type ComparisonRequest,
  type ComparisonSource,
  type ComparisonSpan,
  comparisonSpans,
  isUsable,
  type ShownWindow,
} from './requests';

/** The minutes of one micro future from the relay on the trader's computer. */
export interface RelayComparisonRow {
  symbol: string;
  contractName?: string;
  bars: readonly Bar[];
  /** Why they are missing or old. */
  error?: string;
}

/** What the relay gives for the comparisons. */
export interface RelayComparison {
  connected: boolean;
  rows: readonly RelayComparisonRow[];
  error?: string;
}

/** Reads the relay's minutes; nothing while they aren't wanted. `mcl` tells that crude oil is waited for. */
export type ReadFallback = (
  now: number,
  flags: { enabled: boolean; replay: boolean; mcl: boolean },
) => RelayComparison | undefined;

/** What the shown market is, and what VevozudU lists beside it. */
export interface CorrelationContext extends ShownWindow {
  token?: string;
  /** VevozudU's contracts, the trader's favourites first. */
  contracts?: readonly Contract[];
  /** The shown contract. */
  contract?: Contract;
}

/** The bars of the compared contracts, and where they come from. */
export interface ComparisonSources {
  plot: readonly ComparisonSource[];
  study: readonly ComparisonSource[];
  /** The contracts that VevozudU lists for the labels. */
  listed: readonly ComparisonPeer[];
  relay?: RelayComparison;
  relayContracts: readonly Contract[];
}

const relayPrefix = 'ibkr-comparison:';

/** A relay's row as a contract, so that it is chosen like any other. */
const relayContract = ({ symbol, contractName }: RelayComparisonRow): Contract => ({
  id: relayPrefix + symbol,
  name: contractName || symbol,
  symbolId: `F.US.${symbol}`,
  activeContract: true,
  tickSize: 0,
  tickValue: 0,
});

/** The labels that can be compared: one of each market, and none of the shown contract's own. */
function comparable(labels: readonly string[], contract: Contract | undefined): string[] {
  const served = new Set(contract && [correlationFamily(contractSymbol(contract))]);
  return labels.filter(label => {
    const family = correlationFamily(label);
    return !served.has(family) && served.add(family);
  });
}

/** Finds the bars of the compared contracts: VevozudU's, and the relay's where those are missing or old. */
export function createSourceReader(history: ComparisonHistory, readFallback: ReadFallback) {
  const memo = createMemo();
  const relayBars = new WeakMap<readonly Bar[], ReturnType<typeof createMemo>>();

  function listedPeers({ token, contracts, contract, now }: CorrelationContext, labels: readonly string[]) {
    if (!token || !contract || !labels.length) return [];
    return memo('listed', [contracts, labels, contract.id, Math.floor(now / hour)], () => {
      const lead = contracts && leadingOilContract(contracts, 'CL', now);
      const alternate = lead && { id: lead.id, contractName: lead.name };
      return selectComparisonContracts(contracts, labels, contract, now).map(peer =>
        peer.family === 'CL' && alternate && alternate.id !== peer.id ? { ...peer, alternate } : peer,
      );
    });
  }

  /** The candles of the relay's minutes, made again only when one more can be there. */
  function candlesOf(bars: readonly Bar[], { frame, past, end, cutoff }: ComparisonSpan): Bar[] {
    let known = relayBars.get(bars);
    if (!known) relayBars.set(bars, (known = createMemo()));
    return known(`${frame.key} ${past}`, [cutoff], () => aggregateComparisonMinutes(bars, frame, end));
  }

  return function readSources(
    context: CorrelationContext,
    labels: readonly string[],
    colors: ReadonlyMap<string, string>,
  ): ComparisonSources {
    const { token, contract, now, replay } = context;
    const spans = comparisonSpans(context);
    const listed = listedPeers(context, labels);
    const requestsFor = (span?: ComparisonSpan): ComparisonRequest[] =>
      span ? listed.map(peer => ({ ...peer, span, color: colors.get(peer.label)! })) : [];
    const requests = { study: requestsFor(spans.study), plot: requestsFor(spans.plot) };
    const all = [...requests.study, ...requests.plot];
    history.follow(all, labels.length ? token : undefined);

    const own = all.map(history.read);
    const study = own.slice(0, requests.study.length);
    const plot = own.slice(requests.study.length);
    const wanted = comparable(labels, contract);
    const missing = wanted.filter(label => {
      const found = own.filter(source => source.label === label);
      return !found.length || found.some(source => source.loaded && !isUsable(source));
    });
    const relay = readFallback(now, {
      enabled: Boolean(contract) && !replay && missing.length > 0,
      replay,
      mcl: missing.includes('MCL'),
    });
    const rows = relay?.connected ? relay.rows : [];
    const relayContracts = rows.map(relayContract);
    const relayPeers = rows.length ? selectComparisonContracts(relayContracts, missing, contract, now) : [];

    /** VevozudU's bars where they serve, else the relay's, else what there is. */
    function choose(span: ComparisonSpan | undefined, sources: readonly ComparisonSource[]) {
      if (!span) return [];
      return wanted.flatMap((label): ComparisonSource[] => {
        const source = sources.find(each => each.label === label);
        const peer = relayPeers.find(each => each.label === label);
        if (source && (isUsable(source) || !peer)) return [source];
        if (!peer) return [];
        const row = rows.find(({ symbol }) => relayPrefix + symbol === peer.id)!;
        const bars = candlesOf(row.bars, span);
        if (source && !bars.length) return [source];
        return [{ ...peer, span, color: colors.get(label)!, bars, loaded: true, error: Boolean(row.error) }];
      });
    }
    return {
      plot: choose(spans.plot, plot),
      study: choose(spans.study, study),
      listed,
      relay,
      relayContracts,
    };
  };
}
