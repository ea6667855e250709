import { playTime } from '../../../common/media/media-time.ts';
import { endsPortion } from '../../../common/portion.ts';
import type { LiveCallAgent, LiveCallState } from '../../../common/records/call.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { inQuotes } from '../../../common/text/in-quotes.ts';
import { asLines, dotted, joined } from '../../../common/text/wording.ts';
import { voiceTraits } from '../../models/voices/voice-offers.ts';
import { type CallReader, callLineText, fitCallLines, type LineInCall, tokensOf } from '../words/call-line-text.ts';
import type { CallView } from './call-view.ts';
import type { Unseen } from './unseen-lines.ts';

const budget = 600;
/** However long the rest is, the lines get this much. */
const leastForLines = 80;
const titleChars = 80;
const blockLines = 120;
const blockChars = 12_000;

export type CallMode = 'now' | 'next';

/** What an agent is told of a call. */
export interface HandedOver extends Unseen {
  /** What the voice hands to the agent. */
  voiceRead?: { text: string; mode: CallMode };
}

/** What an agent's prompt says about the call that it is in. */
export function callSection(
  state: LiveCallState,
  agentId: string,
  unseen: HandedOver,
  view: CallView,
  now: number,
): string {
  const { agents, people, shares = [], startedAt, voice } = state;
  const { person, title, outside } = view;
  const isIn = agents.some((agent) => agent.agentId === agentId && agent.role === 'in');
  const names = (role: LiveCallAgent['role']) =>
    shortList(agents.filter((agent) => agent.role === role && agent.agentId !== agentId).map(({ name }) => name));
  const devices = people.find((one) => one.state === 'in')?.devices.join(', ') || '–';
  const place = dotted([
    `in ${title ? inQuotes(title, titleChars) : 'this chat'}`,
    playTime(Math.max(0, now - startedAt)),
    voice && voiceTraits[voice.engine].told,
  ]);
  const shown = shares.map(({ shows, name }) => `${shows} (${name})`).join(', ');
  return asLines([
    `## Live call (${place})`,
    joined(' ', [
      isIn
        ? 'I am in the call – my voice speaks for me.'
        : "I am listening in the background; the call's lines reach me at my next turn.",
      `Also in: ${names('in')}. Listening: ${names('listening')}. Knocking: ${names('knocking')}.`,
    ]),
    joined(' ', [
      `${person} is on: ${devices}. Work stop: ${stopText(state, view)}.`,
      !!voice?.wordsSpoken && `Words my voice spoke this call: ${voice.wordsSpoken}.`,
    ]),
    shown && `${person} shares: ${shown} – call.look sees it.`,
    newLines(unseen, view, budget),
    outside &&
      `Someone other than ${person} is on the line and hears my voice: what I post here or give call.say, they hear.`,
    isIn &&
      `What the person should hear from me I post as a <chat> block to this chat – my voice speaks it, so it is spoken words; what is for reading (a list, a table, a draft) goes in a block marked quiet: it stands in the chat, unsaid. My own notes about them stay outside blocks. call.say speaks from anywhere; call.invite brings someone in; call.leave steps out; call.look sees a shared screen or camera.`,
  ]);
}

/** What goes into a running turn, or into the wake that starts one. */
export function deliveryNote(
  state: LiveCallState,
  unseen: HandedOver,
  view: CallView,
  { mode, isWake }: { mode: CallMode; isWake: boolean },
): string {
  const call = `Live call in ${view.title ? inQuotes(view.title, titleChars) : 'this chat'}`;
  const whileRunning = isWake
    ? `[${call}: my voice hands this to me]`
    : `[${call}: new since my last step] Nothing of it has to stop my work.`;
  const opening =
    mode === 'now' ? `[${call}: my voice passes this on now] I take it into account in this work now.` : whileRunning;
  return asLines([
    opening,
    state.stop && `Work stop: ${stopText(state, view)}.`,
    newLines(unseen, view, budget - tokensOf(opening)),
  ]);
}

function newLines({ lines, gone, voiceRead }: HandedOver, view: CallView, tokens: number): string {
  const when = voiceRead?.mode === 'now' ? 'now' : 'for my next step';
  const read = voiceRead && `  My voice's read: ${oneLine(voiceRead.text)} – ${when}.`;
  const fitted = fitCallLines(lines, view, Math.max(tokens - (read ? tokensOf(read) : 0), leastForLines));
  const [first, last] = [lines[0], lines.at(-1)];
  if (!first && !read) return '';
  const earlier = fitted.collapsed + gone;
  return asLines([
    `New since my last step${first && last ? ` (${view.time(first.at)}–${view.time(last.at)})` : ''}:`,
    earlier > 0 && `  …${earlier} earlier ${earlier === 1 ? 'line' : 'lines'} – in the chat`,
    ...fitted.texts,
    read,
  ]);
}

/** What was said since somebody last saw the call; nothing when that is nothing. */
export function endBlock(lines: readonly LineInCall[], view: CallReader): string | undefined {
  if (lines.length === 0) return undefined;
  const texts = lines.slice(-blockLines).map((line) => callLineText(line, view));
  const all = texts.join('\n');
  return asLines([
    'The call in this chat has ended. What was said in it since I last saw it, in order:',
    lines.length > texts.length && `…${lines.length - texts.length} earlier lines – in the chat`,
    endsPortion(all, [0, blockChars], (left) => `${left} earlier characters – in the chat`),
  ]);
}

function stopText({ stop, agents }: LiveCallState, { person, time }: CallView): string {
  if (!stop) return 'none';
  const how = { word: 'saying stop', button: 'the Stop button', voice: 'the voice' }[stop.by];
  const held = agents.filter(({ agentId }) => stop.agents.includes(agentId)).map(({ name }) => name);
  return `${person} stopped the work at ${time(stop.at)} by ${how}${held.length > 0 ? ` – ${held.join(', ')} on hold` : ''}`;
}

function shortList(names: readonly string[]): string {
  const rest = names.length - 3;
  return (names.slice(0, 3).join(', ') || '–') + (rest > 0 ? ` +${rest}` : '');
}
