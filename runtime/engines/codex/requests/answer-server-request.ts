import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { dataUrl } from '../../api/opening-parts.ts';
import type { EngineEvent } from '../../contract/engine-event.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { safeToolCall, toolResultImages, toolResultText, type WireToolNames } from '../../shared/tool-calls.ts';
import { CodexRpcError, methodNotFound } from '../app-server/codex-connection.ts';
import type { TranscriptReader } from '../turn/transcript-reader.ts';
import { inputText, scriptImages } from '../turn/turn-input.ts';
import { approvalAnswer, approvalMethods, type Grant } from './approval-answer.ts';
import type { CodexApprovals } from './codex-approvals.ts';

export interface AskedTurn {
  tools: WireToolNames;
  reader: TranscriptReader;
  /** Nothing for a turn that only reads. */
  approvals?: CodexApprovals;
  callTool: EngineRequest['callTool'];
  commandRefusal(command: string | string[], cwd?: string): string | undefined;
  emit(event: EngineEvent): void;
  /** Puts this before the model with its next step, and leaves what it is writing alone. Never fails. */
  show(content: JsonObject[]): Promise<unknown>;
}

export async function answerServerRequest(turn: AskedTurn, method: string, params: JsonObject): Promise<JsonObject> {
  if (method === 'item/tool/call') return runDynamicTool(turn, params);
  if (approvalMethods.has(method)) return approvalAnswer(method, params, await grantFor(turn, method, params));
  if (method === 'item/tool/requestUserInput') return { answers: {} };
  if (method === 'mcpServer/elicitation/request') return { action: 'decline' };
  throw new CodexRpcError(methodNotFound, 'This action is not available.');
}

async function runDynamicTool(turn: AskedTurn, params: JsonObject): Promise<JsonObject> {
  const [tool, callId, args] = [asText(params.tool), asText(params.callId), asObject(params.arguments)];
  const name = turn.tools.ours(`${asText(params.namespace)}__${tool}`) ?? turn.tools.called(tool);
  if (!name) return { success: false, contentItems: [{ type: 'inputText', text: `Unknown tool: ${tool}` }] };

  turn.emit({ type: 'tool_start', callId, name, args, own: false, ...turn.reader.nested(callId) });
  const result = await safeToolCall(turn.callTool, name, args, callId);
  const images = scriptImages(name, callId, result);
  if (images) await turn.show(images);
  const ok = !result.isError;
  turn.emit({ type: 'tool_end', callId, ok, summary: toolResultText(result, 120) });
  const text = toolResultText(result) || (ok ? 'ok' : 'failed');
  const shown = toolResultImages(result).map((image) => ({ type: 'inputImage', imageUrl: dataUrl(image) }));
  return { success: ok, contentItems: [{ type: 'inputText', text }, ...shown] };
}

async function grantFor(turn: AskedTurn, method: string, params: JsonObject): Promise<Grant> {
  const { command, kind, cwd } = params;
  const isAgents = approvalMethods.get(method)?.kind === 'command' && kind !== 'humanCommand';
  const words = Array.isArray(command) ? command.map(asText) : asText(command);
  const text = isAgents && words.length > 0 ? turn.commandRefusal(words, asText(cwd) || undefined) : undefined;
  const verdict = text ? { ok: false as const, text } : await turn.approvals?.decide(method, params);
  if (!verdict) return 'refused';
  if (verdict.ok) return 'allowed';
  // Codex tells the model only that the step was declined.
  await turn.show([inputText(verdict.text)]);
  return 'refused';
}
