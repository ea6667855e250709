import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { errorText, OstrelError } from '../../../../common/errors.ts';
import { assertPaidUseAllowed, paidUseReason, paidUseRefusal } from '../../../../common/models/accounts/paid-use.ts';
import type { Account } from '../../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../../common/records/catalog-model.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { isTimedOut, timeLimit } from '../../../../common/time/time-limit.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import type { EngineResult } from '../../../engines/contract/engine-request.ts';
import { cliConfigDir } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import { pickHelperModel } from '../../../models/routing/helper/helper-default.ts';
import type { Services } from '../../../services.ts';
import { engineCwdDir } from '../../../storage/data-paths.ts';
import { stoppedError, timedOutError } from '../http/error-marks.ts';
import { mediaTypeOf } from '../media-types.ts';
import { ImageTurn } from './image-turn.ts';
import { isUuid } from './is-uuid.ts';
import { planImageJob, readPlanImage } from './read-plan-image.ts';

const purpose = 'image generation';
const deleteWaitMs = 5 * secondMs;

/** One image through Codex on the ChatGPT plan. Its thread and what the thread saved are deleted afterwards. */
export async function planImage(
  services: Services,
  account: Account,
  { prompt, size }: { prompt: string; size?: string },
  {
    signal,
    timeoutMs = 120 * secondMs,
    agentId = 'runtime',
  }: { signal?: AbortSignal; timeoutMs?: number; agentId?: string } = {},
): Promise<{ bytes: Buffer; mime: string; extension: string; model: string }> {
  const { accounts, settings, clock, engines, paths } = services;
  const model = planImageModel(services.catalog.list(), account);
  if (signal?.aborted) throw stoppedError();
  const cwd = join(engineCwdDir(paths), 'codex-image');
  await mkdir(cwd, { recursive: true, mode: 0o700 });

  const current = () => accounts.get(account.id);
  const use = () => ({ now: clock.now(), model });
  const beforeDispatch = () => assertPaidUseAllowed(settings, current(), purpose, use());
  const turn = new ImageTurn((limits) => {
    attempt(() => accounts.updateLimits(account.id, limits));
    const cause = paidUseReason(settings, current(), limits, use());
    return cause && paidUseRefusal(current(), cause, purpose, use());
  });
  const limit = timeLimit(timeoutMs, signal);
  beforeDispatch();
  try {
    const result = await engines.get('codex').run({
      ...turn.request(prompt, size),
      runId: `img_${randomUUID()}`,
      agentId,
      account,
      model,
      effort: 'low',
      cwd,
      readOnly: true,
      nativeTools: 'image',
      signal: AbortSignal.any([limit, turn.cut.signal]),
      beforeDispatch,
    });
    turn.sessionRef = result.session?.ref ?? turn.sessionRef;
    if (turn.strayed) throw strayedError();
    if (turn.refusal && !result.files?.length) throw turn.refusal;
    if (isTimedOut(limit)) throw timedOutError(planImageJob, timeoutMs);
    if (limit.aborted) throw stoppedError();
    const bytes = await readPlanImage(madeFile(result, turn), savedImages(services, account));
    return { bytes, ...mediaTypeOf(bytes, '', 'image'), model: `codex:${model}` };
  } finally {
    if (turn.sessionRef) await deleteThread(services, account, turn.sessionRef);
  }
}

function strayedError(): OstrelError {
  return new OstrelError(
    'unavailable',
    'Codex started a command instead of only making the image, so the turn was stopped and nothing was made. Describe just the picture (no files, paths or commands) and try again.',
  );
}

/** An image that was finished counts, also when the plan's limit came right after it. */
function madeFile({ files, stop, error }: EngineResult, { unableReason }: ImageTurn) {
  if (files?.[0]) return files[0];
  if (stop === 'limit') {
    throw new OstrelError(
      'rate_limited',
      "The ChatGPT plan's usage limit is reached. Try again after it resets, or add an OpenAI or Gemini API key.",
    );
  }
  if (stop !== 'done') throw new OstrelError('unavailable', error?.message || `${planImageJob} failed.`);
  const text = unableReason
    ? `Codex made no image: ${unableReason}`
    : 'Codex made no image. Try a plainer description.';
  throw new OstrelError('unavailable', text);
}

async function deleteThread(services: Services, account: Account, ref: string): Promise<void> {
  const { engines, log } = services;
  const deleting = (async () => engines.get('codex').deleteSession?.(account, ref))().catch((error) =>
    log.warn('codex image thread not deleted', { error: errorText(error) }),
  );
  if (!(await waitAtMost(deleteWaitMs, deleting))) log.info('codex image thread delete still running');
  if (isUuid(ref))
    await rm(join(savedImages(services, account), ref), { recursive: true, force: true }).catch(() => {});
}

function savedImages({ outside }: Services, account: Account): string {
  return join(cliConfigDir(account, outside) ?? outside.home, 'generated_images');
}

/** The model only calls the image tool, so the one that takes least of the plan will do. */
function planImageModel(catalog: readonly CatalogModel[], account: Account): string {
  const models = catalog.filter(
    (model) => model.engine === 'codex' && model.available && accountServes(account, model),
  );
  const best = pickHelperModel(models);
  if (best) return best.model;
  throw new OstrelError(
    'unavailable',
    'Codex lists no model for this account yet. Check the account in Settings › Models.',
  );
}
