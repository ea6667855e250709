import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { clamp } from '../../../common/clamp.ts';
import type { OstrelError } from '../../../common/errors.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { newId, systemId } from '../../../common/ids.ts';
import { assertPaidUseAllowed, paidUseReason, paidUseRefusal } from '../../../common/models/accounts/paid-use.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import type { Account, UsageLimits } from '../../../common/records/account.ts';
import type { EngineId } from '../../engines/contract/engine.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { EngineRequest, EngineResult } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { engineCwdDir } from '../../storage/data-paths.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { keyEnded, watchKey } from '../accounts/keys/watch-key.ts';

interface HelperTarget {
  account: Account;
  /** The provider's name for it. */
  model: string;
  effort: Effort;
}

interface HelperRun extends Pick<EngineRequest, 'input' | 'signal' | 'session' | 'keep' | 'temperature'> {
  /** What a refusal calls it. */
  purpose?: string;
  system: string;
  schema?: JsonSchema;
  /** False: never paid use, whatever the setting says. */
  allowPaid?: boolean;
  onEvent?(event: EngineEvent): void;
}

export function helperFolder({ paths }: Pick<Services, 'paths'>): string {
  const folder = join(engineCwdDir(paths), 'helper');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** One run without tools. Throws where it would be paid use that is off, and is cut where it turns into that. */
export async function runHelperCall(
  services: Pick<Services, 'clock' | 'paths' | 'settings' | 'accounts' | 'secrets' | 'engines'>,
  engineId: EngineId,
  { account, model, effort }: HelperTarget,
  { purpose = 'helper call', system, schema, allowPaid, onEvent, signal, temperature = Number.NaN, ...rest }: HelperRun,
): Promise<EngineResult> {
  const { accounts, engines, clock } = services;
  const settings = allowPaid === false ? undefined : services.settings;
  const current = () => accounts.get(account.id);
  const use = () => ({ now: clock.now(), model });
  const beforeDispatch = () => assertPaidUseAllowed(settings, current(), purpose, use());
  const cut = new AbortController();
  let refusal: OstrelError | undefined;
  const watchLimits = (limits: UsageLimits) => {
    attempt(() => accounts.updateLimits(account.id, limits));
    const cause = refusal ? undefined : paidUseReason(settings, current(), limits, use());
    if (!cause) return;
    refusal = paidUseRefusal(current(), cause, purpose, use());
    cut.abort(refusal);
  };

  const cwd = helperFolder(services);
  beforeDispatch();
  const endKeyWatch = watchKey(services, account.id, (how) => {
    refusal = keyEnded(how);
    cut.abort(refusal);
  });
  const running = engines.get(engineId).run({
    ...rest,
    runId: newId('run', clock.now()),
    agentId: systemId,
    account,
    model,
    effort,
    temperature: Number.isFinite(temperature) ? clamp(temperature, 0, 2) : undefined,
    system: { stable: system, volatile: '' },
    tools: [],
    callTool: async () => errorResult('No tools in this call.'),
    cwd,
    outputSchema: schema,
    readOnly: true,
    signal: AbortSignal.any([signal, cut.signal]),
    beforeDispatch,
    onEvent(event) {
      if (event.type === 'limits') watchLimits(event.limits);
      onEvent?.(event);
    },
  });
  const result = await running.finally(endKeyWatch);
  return refusal && result.stop !== 'done' ? { ...result, stop: 'error', error: refusal.toData() } : result;
}
