import { randomUUID } from 'node:crypto';
import { mkdir, realpath, rm, stat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import { assertPaidUseAllowed, paidUseReason, paidUseRefusal } from '../../../../common/models/accounts/paid-use.ts';
import type { Account, UsageLimits } from '../../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../../common/records/catalog-model.ts';
import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { isTimedOut, timeLimit } from '../../../../common/time/time-limit.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import type { EngineEvent } from '../../../engines/contract/engine-event.ts';
import type { EngineRequest, EngineResult, ToolSpec } from '../../../engines/contract/engine-request.ts';
import { cliConfigDir } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import { pickHelperModel } from '../../../models/routing/helper/helper-default.ts';
import type { Services } from '../../../services.ts';
import { engineCwdDir } from '../../../storage/data-paths.ts';
import { errorResult, textResult } from '../../../tools/tool-result.ts';
import { stoppedError, timedOutError } from '../http/error-marks.ts';
import { mediaMaxBytes, sniffImage } from '../http/sniff-answer.ts';
import { mediaTypeOf } from '../media-types.ts';
import { isUuid } from './is-uuid.ts';

const purpose = 'image generation';
const deleteWaitMs = 5 * secondMs;
const maxReasonLength = 300;
const scriptSteps = ['exec', 'wait'];

const system =
  'I create exactly one image with my image generation tool and then reply with one short sentence. Image generation is my one tool here: a command, a file read or write or any other tool but image.unable stops the turn; image.unable says why when I cannot make the image.';

const unableTool: ToolSpec = {
  name: 'image.unable',
  description: 'Says in one sentence why I cannot make the image.',
  inputSchema: {
    type: 'object',
    properties: { reason: { type: 'string', maxLength: maxReasonLength } },
    required: ['reason'],
    additionalProperties: false,
  },
};

const planImageJob = 'Image generation with the ChatGPT plan';

const maxBase64Length = Math.ceil(mediaMaxBytes.image / 3) * 4 + 4;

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

/** The fence around a coding agent's turn that may make one image and do nothing else. */
class ImageTurn {
  readonly cut = new AbortController();
  /** It started something else before an image was finished. */
  strayed = false;
  /** The plan ran into paid use that is off. */
  refusal?: OstrelError;
  unableReason?: string;
  sessionRef?: string;
  readonly #imageCalls = new Set<string>();
  #finished = false;

  constructor(private readonly refusalAt: (limits: UsageLimits) => OstrelError | undefined) {}

  request(prompt: string, size?: string): Pick<EngineRequest, 'system' | 'input' | 'tools' | 'callTool' | 'onEvent'> {
    const text = `I make exactly one image with my image generation tool and write no files.${imageFormatText(size)} Prompt: ${prompt}`;
    return {
      system: { stable: system, volatile: '' },
      input: [{ type: 'text', text }],
      tools: [unableTool],
      callTool: async (name, { reason }) => {
        if (name !== unableTool.name) return errorResult('No other tools in this call.');
        this.unableReason =
          typeof reason === 'string' ? firstChars(oneLine(reason), maxReasonLength) : 'no reason given';
        return textResult('Noted. I end my turn now.');
      },
      onEvent: (event) => this.#watch(event),
    };
  }

  #watch(event: EngineEvent): void {
    if (event.type === 'session') this.sessionRef = event.ref;
    if (event.type === 'limits') this.refusal ??= this.refusalAt(event.limits);
    if (event.type === 'tool_end' && event.ok && this.#imageCalls.has(event.callId)) this.#finished = true;
    if (event.type === 'tool_start' && event.own && !scriptSteps.includes(event.name)) {
      if (event.name === 'image_generation') this.#imageCalls.add(event.callId);
      else {
        this.strayed ||= !this.#finished;
        this.cut.abort();
      }
    }
    if (this.refusal) this.cut.abort(this.refusal);
  }
}

function imageFormatText(size = ''): string {
  const [width = 0, height = 0] = /^(\d+)x(\d+)$/.exec(size)?.slice(1).map(Number) ?? [];
  if (!width || !height) return '';
  return ` Format: ${width > height ? 'landscape' : width < height ? 'portrait' : 'square'}, ${width}x${height} pixels.`;
}

/** A saved image is read only from `savedImages`: its path comes from a run that a prompt steered. */
export async function readPlanImage(
  file: { dataBase64?: string; path?: string },
  savedImages: string,
): Promise<Buffer> {
  const bytes = file.dataBase64 ? decode(file.dataBase64) : await readSaved(file.path, savedImages);
  if (!sniffImage(bytes)) throwUnavailable(`${planImageJob} returned data that is not a PNG, JPEG or WebP image.`);
  return bytes;
}

function decode(text: string): Buffer {
  const data = text.replace(/^data:[^,]*;base64,/, '');
  return data.length > maxBase64Length ? failTooLarge() : Buffer.from(data, 'base64');
}

async function readSaved(path: string | undefined, savedImages: string): Promise<Buffer> {
  if (!path) throwUnavailable(`${planImageJob} returned no image.`);
  const [real, folder] = await Promise.all([path, savedImages].map((one) => realpath(one).catch(() => undefined)));
  if (!folder || !real?.startsWith(folder + sep) || !/\.(?:png|jpe?g|webp)$/i.test(real)) {
    throwUnavailable(`${planImageJob} saved the image where it is not read.`);
  }
  const facts = await stat(real);
  return facts.isFile() && facts.size <= mediaMaxBytes.image ? readFile(real) : failTooLarge();
}

function failTooLarge(): never {
  throwUnavailable('The generated image is larger than 20 MB.');
}
