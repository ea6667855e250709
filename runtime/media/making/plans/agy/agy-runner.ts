import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText, OstrelError, systemErrorCode } from '../../../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../../../common/json.ts';
import { mebibyte } from '../../../../../common/sizes.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../../common/time/timers.ts';
import { cliEnv } from '../../../../engines/cli/cli-env.ts';
import { type CliResult, runCli } from '../../../../engines/cli/run-cli.ts';
import type { Services } from '../../../../services.ts';
import { engineCwdDir } from '../../../../storage/data-paths.ts';
import { stoppedError } from '../../http/error-marks.ts';
import { isUuid } from '../is-uuid.ts';
import { type AgyFinished, type AgyRun, agyArgs, fillRunFolder, guardMark } from './agy-run.ts';

const busyRetryMs = 5 * secondMs;
const limitReached = "Google Antigravity's usage limit is reached. Try again after it resets.";
const couldNotDoIt = 'Google Antigravity could not do it.';

/** With any of these set, the CLI would bill a key or a cloud project instead of the plan. */
const noOtherLogin = {
  GEMINI_API_KEY: '',
  GOOGLE_API_KEY: '',
  GOOGLE_GENAI_USE_VERTEXAI: '',
  GOOGLE_APPLICATION_CREDENTIALS: '',
  GOOGLE_CLOUD_LOCATION: '',
  AGY_ADC_AUTH: '',
};

const plainSteps = ['user_input', 'agent_response', 'checkpoint'];
const quotaWords = /\b429\b|quota|rate.?limit|resource.?exhausted/i;

/** Runs one fenced task of the Antigravity CLI in a folder of its own, and leaves nothing of it behind. */
export class AgyRunner {
  #found = false;

  constructor(private readonly services: Services) {
    this.here();
  }

  /** As of the last search. Each call starts another, so the answer follows an install a moment later. */
  here(): boolean {
    this.#find().catch(() => {});
    return this.#found;
  }

  async run<T>(task: AgyRun, readFinished: (finished: AgyFinished) => T | Promise<T>): Promise<T> {
    const { supervisor, paths, outside, secrets } = this.services;
    const program = await this.#find();
    if (!program) throw new OstrelError('unavailable', 'Google Antigravity is not installed on this PC.');
    if (task.signal?.aborted) throw stoppedError();
    const folder = join(engineCwdDir(paths), 'agy', randomUUID());
    const home = join(outside.home, '.gemini', 'antigravity-cli');
    const stream = new AgyStreamReader((name, parameters) => task.allows(name, parameters, folder));
    try {
      await fillRunFolder(folder, task, process.platform);
      const ended = await runCli(supervisor, program, agyArgs(task, secrets.redact(task.prompt)), {
        owner: 'agy-media',
        cwd: folder,
        env: cliEnv(outside.env, { ...noOtherLogin, TEMP: folder, TMP: folder, TMPDIR: folder }),
        maxBytes: 4 * mebibyte,
        timeoutMs: task.timeoutMs,
        signal: task.signal,
        until(stdout) {
          stream.read(stdout);
          return stream.strayed;
        },
      });
      stream.read(`${ended.stdout}\n`);
      this.#refuseUnsound(task, folder, stream, ended);
      const { result, conversationId, used } = stream;
      if (result?.status !== 'SUCCESS' || !conversationId)
        throw agyFailure(`${JSON.stringify(result?.error ?? '')}\n${ended.stderr}`);
      return await readFinished({
        response: asText(result.response),
        used,
        brain: join(home, 'brain', conversationId),
      });
    } finally {
      const id = stream.conversationId;
      const traces = id
        ? [`brain/${id}`, ...['db', 'db-wal', 'db-shm'].map((end) => `conversations/${id}.${end}`)]
        : [];
      await Promise.all(
        [folder, ...traces.map((trace) => join(home, trace))].map((path) => this.#removeWithRetry(path)),
      );
    }
  }

  async #find() {
    const program = await this.services.finder.find('agy');
    this.#found = !!program;
    return program;
  }

  #refuseUnsound(
    { signal, timeoutMs }: AgyRun,
    folder: string,
    stream: AgyStreamReader,
    { timedOut }: CliResult,
  ): void {
    if (signal?.aborted) throw stoppedError();
    if (stream.strayed)
      throw new OstrelError('unavailable', 'Google Antigravity started something else than asked, so it was stopped.');
    if (timedOut)
      throw new OstrelError(
        'timeout',
        `Google Antigravity did not answer within ${Math.ceil(timeoutMs / secondMs)} s.`,
      );
    if (stream.used.length > 0 && !existsSync(guardMark(folder))) {
      this.services.log.warn('the Antigravity CLI used a tool without running the guard hook of the run');
      throw new OstrelError(
        'unavailable',
        "Google Antigravity did not keep to Tamsel's limits, so its result is not used.",
      );
    }
    if (stream.toolQuota) throw new OstrelError('rate_limited', limitReached);
    if (stream.toolError) throw new OstrelError('unavailable', couldNotDoIt);
  }

  async #removeWithRetry(target: string, isLastTry = false): Promise<void> {
    try {
      await rm(target, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
    } catch (error) {
      if (systemErrorCode(error) === 'EBUSY' && !isLastTry)
        unrefTimers.set(() => void this.#removeWithRetry(target, true), busyRetryMs);
      else
        this.services.log.warn('a file of an Antigravity run could not be removed', {
          target,
          error: errorText(error),
        });
    }
  }
}

function agyFailure(text: string): OstrelError {
  if (/quota|rate.?limit|resource.?exhausted|limit.?(?:reached|exceeded)/i.test(text))
    return new OstrelError('rate_limited', limitReached);
  const signedOut = /\bauthenticat|not.?signed.?in|sign.?in|log.?in|credential/i.test(text);
  return new OstrelError(
    'unavailable',
    signedOut ? 'Google Antigravity asks for a sign-in. Sign in again in Settings › Models.' : couldNotDoIt,
  );
}

/** Follows the CLI's lines of JSON while they arrive. */
class AgyStreamReader {
  conversationId?: string;
  result?: JsonObject;
  readonly used: string[] = [];
  strayed = false;
  toolError = false;
  toolQuota = false;
  #readTo = 0;

  constructor(private readonly allows: (name: string, parameters: JsonObject) => boolean) {}

  /** `output` is all that was printed so far. Its last line counts once it has ended. */
  read(output: string): void {
    const end = output.lastIndexOf('\n') + 1;
    for (const line of output.slice(this.#readTo, end).split('\n')) this.#take(asObject(tryParseJson(line)));
    this.#readTo = end;
  }

  #take(line: JsonObject): void {
    this.conversationId ??= [line.conversation_id, asObject(line.result).conversation_id].find(isUuid);
    if (line.event === 'result') this.result = asObject(line.result);
    if (line.event === 'step_update') this.#step(isPlainObject(line.step_update) ? line.step_update : line);
  }

  #step(step: JsonObject): void {
    const type = asText(step.step_type);
    if (plainSteps.includes(type) && !step.tool_name && !step.tool_info && !step.subagent_info) return;
    const name = asText(step.tool_name) || type;
    const { parameters, error } = asObject(step.tool_info);
    if (!this.allows(name, asObject(parameters))) {
      this.strayed = true;
      return;
    }
    if (error) {
      this.toolError = true;
      this.toolQuota ||= quotaWords.test(JSON.stringify(error));
    }
    if (step.state === 'DONE') this.used.push(name);
  }
}
