import type { Engine } from '../../engines/contract/engine.ts';
import type { EngineResult, SessionRef } from '../../engines/contract/engine-request.ts';
import type { RebuildProbe } from '../../engines/contract/session-requests.ts';
import { guardedAsync } from '../../storage/log/log.ts';
import { historyItems } from '../ledger/history/history-items.ts';
import { workFolder } from '../presence/work-folder.ts';
import type { AttemptContext } from './attempt-context.ts';

/** For each engine, by version. */
const probes = new WeakMap<Engine, Map<string, RebuildProbe>>();

/** A new session of the engine's own, filled from the ledger. Nothing when the engine cannot make one. */
export async function rebuildSession(context: AttemptContext, generation: number): Promise<SessionRef | undefined> {
  const { services, turn, engine, key, prompt, offer } = context;
  if (!engine.caps.rebuild) return undefined;
  const { account, model } = turn.route;
  const cwd = workFolder(services, key.agentId);
  const rebuild = async () => {
    const items = historyItems(services.ledger.entries(key.agentId, key.thread));
    const probe = items.length > 0 ? await probeOnce(context, cwd) : undefined;
    if (!probe?.ok) return undefined;
    const about = { runId: turn.runId, agentId: key.agentId, account, model, cwd, generation, probe };
    const system = { stable: prompt.stable, volatile: prompt.volatile };
    const made = await engine.rebuild?.({ ...about, items, system, tools: offer.native, toolNames: offer.names });
    return made && { ref: made.ref, generation: made.generation };
  };
  return guardedAsync(services.log, 'session not rebuilt', rebuild, { runId: turn.runId });
}

/** A rebuilt session that fails at once is not trusted again. */
export function rebuiltFailure(result: EngineResult): EngineResult {
  if (result.stop !== 'error' || result.error?.code !== 'internal') return result;
  const details = { rebase: true, rebuild: 'failed', cause: result.error.message };
  const error = { code: 'conflict', message: 'The rebuilt session could not continue.', details } as const;
  return { ...result, session: undefined, error };
}

async function probeOnce({ engine, turn: { route } }: AttemptContext, cwd: string): Promise<RebuildProbe> {
  const known = probes.get(engine) ?? new Map<string, RebuildProbe>();
  const version = (await engine.rebuildVersion?.(route.account)) ?? '';
  const probe = known.get(version) ?? (await engine.probeRebuild?.(route.account, cwd)) ?? { ok: true };
  probes.set(engine, known.set(version, probe));
  return probe;
}
