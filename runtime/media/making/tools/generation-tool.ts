import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, OstrelError } from '../../../../common/errors.ts';
import type { Fields, ReadOf } from '../../../../common/fields/fields.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { spendAmountText } from '../../../../common/records/spend-entry.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { isToldAtHome } from '../../../models/home/home-notes.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import type { ToolDefinition } from '../../../tools/tool-definition.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import type { ToolCallResult } from '../../../tools/tool-result.ts';
import { errorResult, resultText } from '../../../tools/tool-result.ts';
import { mediaBlock, mediaForTool } from '../../library/tool-media.ts';
import { imageForModel } from '../../vision/image-for-model.ts';
import { estimateCharge } from '../generate-with-model.ts';
import type { GenerationKind } from '../generation-kinds.ts';
import { generationKinds } from '../generation-kinds.ts';
import type { GenerationRequest } from '../generation-request.ts';
import { errorPhase } from '../http/error-marks.ts';
import { type GenerationRoutes, generationRoutes } from '../routes/generation-routes.ts';
import type { GenerationResult } from '../run-generation.ts';
import { runGeneration } from '../run-generation.ts';
import type { StoredAs } from './store-generated.ts';
import { storeGenerated } from './store-generated.ts';

interface GenerationSpec<F extends Fields, Args = NoInfer<ReadOf<F>>> {
  name: string;
  kind: GenerationKind;
  description: string;
  direct?: ToolDefinition['direct'];
  fields: F;
  /** Shown while it runs. */
  status: string;
  summary(args: Args): string;
  request(args: Args, context: ToolContext): GenerationRequest;
  stored(args: Args, result: GenerationResult): StoredAs;
  /** More fields of the answer. */
  extra?(result: GenerationResult): JsonObject;
}

const showIt = 'Show it in the chat with the ```ui block below (or send the fileId as an attachment).';
const staysPrivate =
  'This run has no chat of mine, so the file stays private (not linked, not described): attach the fileId to a message to share it.';

/** A tool that makes one kind of media, stores it in the agent's chat and books what it cost. */
export function generationTool<F extends Fields>(spec: GenerationSpec<F>): ToolDefinition {
  return defineTool({
    name: spec.name,
    description: `${spec.description} I get its fileId and a ready \`\`\`ui media block.`,
    direct: spec.direct,
    fields: spec.fields,
    category: 'write_local',
    does: 'adds',
    shows: 'theirs',
    needs: {},
    refusedNow(context, args) {
      const routes = routesFor(context, spec.kind);
      if (!routes.first) return noRouteText(routes, spec.kind);
      const { imageFileId } = spec.request(args, context);
      const start = imageFileId === undefined ? undefined : startImage(context, imageFileId);
      return start && 'refused' in start ? resultText(start.refused) : undefined;
    },
    reaches: 'nobody',
    describe(args, context) {
      const first = attempt(() => routesFor(context, spec.kind).first);
      const target = first?.via === 'model' ? first.target : undefined;
      const usd = target && estimateCharge(target, spec.request(args, context));
      if (!target || !usd) return reversibleEffect(spec.summary(args), context.conversationId);
      const summary = `${spec.summary(args)} with ${target.modelId} (about ${spendAmountText(usd, 'USD')})`;
      return { summary, resource: target.account.provider, reversible: false, external: true, paid: true };
    },

    async run(args, context) {
      const { services, agent, signal, status } = context;
      const routes = routesFor(context, spec.kind);
      if (!routes.first) return errorResult(noRouteText(routes, spec.kind));
      const request = spec.request(args, context);
      if (request.imageFileId !== undefined) {
        const start = await loadStartImage(context, request.imageFileId);
        if ('refused' in start) return start.refused;
        request.image = start;
      }
      let usd = routes.first.via === 'model' ? estimateCharge(routes.first.target, request) : undefined;
      let made = false;
      status(spec.status);
      try {
        const result = await runGeneration(services, routes, request, { signal, agentId: agent.id, onStatus: status });
        made = true;
        if (result.via !== 'model') usd = undefined;
        const { row, chatId } = await storeGenerated(context, result, spec.stored(args, result));
        if (usd) bookSpend(context, usd, `media:${row.fileId}`);
        return dropUndefined({
          ok: true,
          fileId: row.fileId,
          mime: row.mime,
          bytes: row.size,
          model: result.model,
          durationS: row.durationMs ? Math.round(row.durationMs / 100) / 10 : undefined,
          ...spec.extra?.(result),
          fallback: result.note,
          ui: mediaBlock(row),
          note: chatId ? showIt : staysPrivate,
        });
      } catch (error) {
        return generationFailure(context, spec, error, usd, made);
      }
    },
  });
}

/** Speech says the agent's own words. What it asks for of a picture or a film is its own act, as a search in the web is. */
function routesFor({ services, agent, runId }: ToolContext, kind: GenerationKind): GenerationRoutes {
  return generationRoutes(
    services,
    kind,
    kind,
    kind === 'speech' && isToldAtHome(services, { agentId: agent.id, runId }),
  );
}

function noRouteText({ error }: GenerationRoutes, kind: GenerationKind): string {
  return error?.message ?? `${generationKinds[kind].what} is not set up.`;
}

function generationFailure(
  context: ToolContext,
  { name, kind }: { name: string; kind: GenerationKind },
  error: unknown,
  usd: number | undefined,
  made: boolean,
): ToolCallResult {
  const { log, secrets } = context.services;
  const words = secrets.redact(errorText(error));
  log.warn('generation failed', { tool: name, error: words });
  const message =
    error instanceof OstrelError ? words : `Creating the ${generationKinds[kind].noun} failed. ${cutText(words, 400)}`;
  const phase = made ? 'answered' : errorPhase(error);
  if (!usd || !phase) return errorResult(message);
  if (phase === 'answered') bookSpend(context, usd, `media:run:${context.runId}`);
  const warning = 'The provider may already have made and charged it; I check before I try again.';
  return { ...errorResult(`${message} ${warning}`), effect: { status: 'unknown' } };
}

function bookSpend({ services, agent }: ToolContext, amount: number, ref: string): void {
  guarded(services.log, 'generation spend not recorded', () =>
    services.spend.record({ agentId: agent.id, amount, currency: 'USD', kind: 'tokens', ref }),
  );
}

function startImage(context: ToolContext, reference: string) {
  const found = mediaForTool(context, reference, 'animate');
  if ('refused' in found || found.info.kind === 'image') return found;
  return { refused: errorResult('imageFileId must be a stored image.') };
}

/** The stored picture that a video starts from, in the size that a model takes. */
async function loadStartImage(
  context: ToolContext,
  reference: string,
): Promise<{ bytes: Buffer; mime: string } | { refused: ToolCallResult }> {
  const found = startImage(context, reference);
  if ('refused' in found) return found;
  try {
    const image = await imageForModel(context.services, found.info);
    return { bytes: Buffer.from(image.data), mime: image.mime };
  } catch (error) {
    return {
      refused: errorResult(error instanceof OstrelError ? error.message : 'The start image could not be read.'),
    };
  }
}
