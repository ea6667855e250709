import type { JsonObject } from '../../common/json.ts';
import { asObject, tryParseJson } from '../../common/json.ts';
import type { ModelRequest } from '../../fakes/model-server/model-request.ts';
import type { ModelServer } from '../../fakes/model-server/model-server.ts';
import type { Reply, Responder } from '../../fakes/model-server/steps.ts';

/** The companion is off under test, unless the runtime is started with this. */
export const companionOn = { TAMSEL_COMPANION: 'on' };

/** Whether a request's text is a look of the companion. */
export function isLook(raw: string): boolean {
  return raw.includes('I am the subconscious of one agent of an AI team');
}

/** Parts the companion's looks from all other requests, and gives each kind a queue of its own. */
export function playLooks(model: ModelServer) {
  const [looks, others]: [(Reply | Responder)[], (Reply | Responder)[]] = [[], []];
  model.respond = async (request) => {
    const next = isLook(request.raw) ? (looks.shift() ?? '{}') : (others.shift() ?? 'Fine.');
    const reply = typeof next === 'function' ? await next(request) : next;
    // Claude Code takes an answer of a given form only as a call.
    const tool = request.tools.find((name) => name === 'StructuredOutput');
    return tool && typeof reply === 'string' ? { tool, args: wholeAnswer(reply) } : reply;
  };
  return {
    look: (...replies: (Reply | Responder)[]) => void looks.push(...replies),
    reply: (...replies: (Reply | Responder)[]) => void others.push(...replies),
    looks: () => model.requests.filter(({ raw }) => isLook(raw)),
    others: () => model.requests.filter(({ raw }) => !isLook(raw)),
  };
}

function wholeAnswer(json: string): JsonObject {
  const weighed = { hardest: '', fixed: true, shows: true, together: false, effort: 'same', why: '' };
  return { ...weighed, hints: [], keep: [], thought: '', ...asObject(tryParseJson(json)) };
}

/** It names the line that the note is from, as it must. */
export function keepTea({ input }: ModelRequest): string {
  const from = [Number(/\[(\d+)\][^\n]*green tea/.exec(input)?.[1])];
  const note = { folder: 'company', kind: 'preference', title: 'Green tea', text: 'The person drinks green tea only.' };
  return JSON.stringify({ keep: [{ n: 0, from, ...note, instead: '' }] });
}

export function pointAtTea({ input }: ModelRequest): string {
  return JSON.stringify({
    effort: 'high',
    hints: [{ n: Number(/#(\d+) Green tea/.exec(input)?.[1]), line: 'Order sencha.' }],
  });
}

export const teaPointer =
  /## From my memory\n- Order sencha. \([\d-]{10}, knowledge\.open "note:company:green-tea\.md"\)/;
