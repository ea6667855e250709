import { randomUUID } from 'node:crypto';
import type { JsonObject } from '../../../../common/json.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { wireName } from '../../../tools/wire-names.ts';
import type { ReplayTarget } from '../../cli/replay/map-native-call.ts';
import type { ReplayedCall } from '../../cli/replay/replay-steps.ts';
import { replaySteps } from '../../cli/replay/replay-steps.ts';
import type { HistoryItem } from '../../contract/session-requests.ts';
import { mcpToolPrefix } from '../command-line.ts';

interface Message {
  role: 'user' | 'assistant';
  blocks: JsonObject[];
}

export interface TranscriptFacts extends Omit<ReplayTarget, 'engine'> {
  sessionId: string;
  cwd: string;
  version?: string;
  now: number;
  /** The last record of the transcript that these lines continue. */
  parentUuid?: string;
  closingText?: string;
}

/** A transcript that Claude Code resumes as if it had lived through these items. */
export function transcriptLines(items: readonly HistoryItem[], facts: TranscriptFacts): JsonObject[] {
  const { sessionId, cwd, version = 'unknown', model, now } = facts;
  let parentUuid = facts.parentUuid ?? null;
  return rebuildMessages(items, facts).map(({ role, blocks }, index) => {
    const head = {
      parentUuid,
      isSidechain: false,
      userType: 'external',
      cwd,
      sessionId,
      version,
      gitBranch: '',
      type: role,
    };
    const stamp = { uuid: randomUUID(), timestamp: new Date(now + index).toISOString() };
    parentUuid = stamp.uuid;
    if (role === 'user') {
      const content = blocks.length === 1 && blocks[0]?.type === 'text' ? blocks[0].text : blocks;
      const answers = blocks.every(({ type }) => type === 'tool_result') && {
        sourceToolAssistantUUID: head.parentUuid,
      };
      return { ...head, message: { role, content }, ...stamp, ...answers };
    }
    // Claude Code joins messages of one id, so those that are added later need ids of their own.
    const id = `msg_rebuilt_${index}_${(facts.parentUuid ?? sessionId).slice(0, 8)}`;
    const stop = { stop_reason: hasToolUse(blocks) ? 'tool_use' : 'end_turn', stop_sequence: null };
    const usage = { input_tokens: 0, output_tokens: 0 };
    return { ...head, ...stamp, message: { id, type: 'message', role, model, content: blocks, ...stop, usage } };
  });
}

function rebuildMessages(items: readonly HistoryItem[], facts: TranscriptFacts): Message[] {
  const joined: Message[] = [];
  const add = (role: Message['role'], block: JsonObject) => {
    const last = joined.at(-1);
    if (last?.role === role && !hasToolUse(last.blocks)) last.blocks.push(block);
    else joined.push({ role, blocks: [block] });
  };
  for (const step of replaySteps(items, { ...facts, engine: 'claude' })) {
    if (step.type === 'message') add(step.role, { type: 'text', text: step.text });
    else if (step.type === 'call') {
      // Other engines' ids may hold signs that Anthropic refuses.
      const id = /^[\w-]+$/.test(step.callId) ? step.callId : `toolu_${sha256Hex(step.callId).slice(0, 24)}`;
      add('assistant', { type: 'tool_use', id, ...offeredCall(step, facts.toolNames) });
      add('user', {
        type: 'tool_result',
        tool_use_id: id,
        content: step.output,
        ...(step.failed && { is_error: true }),
      });
    } else if (step.text.trim()) add('assistant', { type: 'thinking', thinking: step.text, signature: step.signature });
  }

  const messages = joined.map(withoutLastThoughts).filter(({ blocks }) => blocks.length > 0);
  const said = (role: Message['role'], text: string): Message => ({ role, blocks: [{ type: 'text', text }] });
  if (!facts.parentUuid && messages[0]?.role === 'assistant') {
    messages.unshift(said('user', '[My earlier work, rebuilt from my record]'));
  }
  if (messages.at(-1)?.role === 'user') messages.push(said('assistant', facts.closingText ?? '(I go on from here.)'));
  return messages;
}

function offeredCall({ as, name, args }: ReplayedCall, offered: readonly string[]): JsonObject {
  if (as !== 'hub') return { name, input: args };
  const isCarried = !offered.includes(name) && offered.includes('tools.call');
  return { name: mcpToolPrefix + wireName(isCarried ? 'tools.call' : name), input: isCarried ? { name, args } : args };
}

function withoutLastThoughts({ role, blocks }: Message): Message {
  return { role, blocks: blocks.slice(0, blocks.findLastIndex(({ type }) => type !== 'thinking') + 1) };
}

function hasToolUse(blocks: JsonObject[]): boolean {
  return blocks.some(({ type }) => type === 'tool_use');
}
