import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { pcTroubleBehind, pcTroubleText } from '../../../common/pc-trouble.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { brief, cutText, firstChars } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { NewRunItem } from '../../turns/journal/run-service.ts';
import { maxOutputChars, scrubbedPreview } from '../../turns/journal/scrubbed-preview.ts';
import { keepOutput } from '../../turns/ledger/keep-output.ts';
import type { ToolContext } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import type { ToolEffect } from '../tool-effect.ts';
import { errorResult, resultText, type ToolCallResult, textResult } from '../tool-result.ts';
import { withoutHidden } from './hidden-arguments.ts';

const maxSummaryChars = 300;

const startedWithoutResult =
  'This call already started earlier, but no result was recorded (it was probably cut off), so whether it had an effect is unknown. I check that before doing it again.';

export function callKey({ runId, callId }: Pick<ToolContext, 'runId' | 'callId'>): string {
  return `${runId}:${callId}`;
}

/** What the journal has to say to a call that was made before; nothing for a new one. */
export function storedResult({ runs }: Services, key: string): ToolCallResult | undefined {
  if (!attempt(() => runs.itemByKey(key))) return undefined;
  const { output, ok } = attempt(() => runs.itemByKey(`${key}:result`))?.data ?? {};
  if (typeof output !== 'string') return errorResult(startedWithoutResult);
  return ok ? textResult(output) : errorResult(output);
}

/** The two items of one call. A journal that cannot be written is logged, and stops no call but one with an outside effect. */
export class CallJournal {
  /** As it keeps them. */
  args?: JsonObject;
  #started = false;
  #pendingItemId?: string;
  #failure: unknown;

  constructor(
    private readonly context: ToolContext,
    private readonly name: string,
    private readonly tool?: ToolDefinition,
  ) {}

  /**
   * Written before the tool runs: a crash then leaves an outside effect pending, which start-up turns to unknown. Where that
   * cannot be kept, it throws, or the step would be taken again.
   */
  async start(effect: ToolEffect): Promise<void> {
    const itemId = this.#begin(effect);
    if (!effect.external) return;
    this.#pendingItemId = itemId;
    try {
      if (!itemId) throw this.#failure;
      await this.context.services.db.onDisk();
    } catch (error) {
      const trouble = pcTroubleBehind(error);
      const why = trouble ? pcTroubleText(trouble) : errorText(error);
      throw new OstrelError('unavailable', `Not done: it could not be noted first, and might be done twice. ${why}`);
    }
  }

  #begin(effect?: ToolEffect): string | undefined {
    const { context, tool } = this;
    const args = this.args && withoutHidden(this.args, tool);
    const shown = attempt(() =>
      maskStrings({ args, summary: effect?.summary, resource: effect?.resource }, (text) =>
        scrubbedPreview(context.services.secrets, text, maxOutputChars),
      ),
    );
    const itemId = this.#write({
      kind: 'tool_call',
      data: { callId: context.callId, category: tool?.category, deviceId: context.deviceId, ...shown },
      effectStatus: effect?.external ? 'pending' : 'none',
      idemKey: callKey(context),
    });
    this.#started = true;
    return itemId;
  }

  /** The result is masked already. A call that was refused before it started gets its first item here. */
  end(result: ToolCallResult): void {
    const { context } = this;
    if (!this.#started) this.#begin();
    const output = result.whole ? resultText(result) : cutText(resultText(result), maxOutputChars);
    const summary = brief(firstChars(output, 2 * maxSummaryChars), maxSummaryChars);
    const data: JsonObject = dropUndefined({
      callId: context.callId,
      ok: !result.isError,
      summary,
      output,
      quotes: result.quotes,
    });
    const effectStatus = result.effect?.status ?? (result.isError ? 'failed' : 'confirmed');
    const { db, log, runs } = context.services;
    // Together: a call that is settled, and whose result nobody knows, would be made again.
    const settle = () => {
      const itemId = this.#pendingItemId;
      if (itemId) attempt(() => runs.updateItem(itemId, { effectStatus }));
      return this.#write({ kind: 'tool_result', data, idemKey: `${callKey(context)}:result` });
    };
    const resultId = guarded(log, 'call not settled', () => db.tx(settle), { runId: context.runId });
    if (resultId && output !== resultText(result)) void keepOutput(context.services, resultId, resultText(result));
  }

  #write(item: NewRunItem): string | undefined {
    const { services, runId } = this.context;
    const name = cutText(this.name, 100);
    try {
      return services.runs.item(runId, { ...item, name }).id;
    } catch (error) {
      this.#failure = error;
      services.log.warn('run item not journaled', { runId, name, error: errorText(error) });
      return undefined;
    }
  }
}
