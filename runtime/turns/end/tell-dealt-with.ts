import { systemId } from '../../../common/ids.ts';
import { asObject, asText } from '../../../common/json.ts';
import { appSource } from '../../../common/origin.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../common/text/plain-text.ts';
import { openMailboxChat } from '../../org/chats/open-mailbox-chat.ts';
import { agentName } from '../../security/gate/gate-names.ts';
import type { Services } from '../../services.ts';
import { type ColleagueView, colleagueView } from '../../visibility/colleague-turn.ts';

/** The tools after which a letter no longer waits for anybody, the weightiest last. */
const deeds = new Map([
  ['mark', 'marked as read'],
  ['move', 'moved'],
  ['delete', 'deleted'],
  ['reply', 'answered'],
]);
const weight = [...deeds.values()];
const maxShown = 5;

/**
 * Tells the owner in one line which letters a mail's turn has dealt with: nobody finds what is read or filed. In the chat of
 * the mailbox the agent answers the owner itself.
 */
export function tellDealtWith(services: Services, runId: string): void {
  const view = colleagueView(services, runId);
  if (!view?.isMail || view.run.conversationId) return;
  const letters = dealtWith(services, view);
  if (letters.length === 0) return;
  const more = letters.length - maxShown;
  const shown = [...letters.slice(0, maxShown), ...(more > 0 ? [`${countOf(more, 'more letter')}`] : [])];
  const text = `${agentName(services, view.run)} has dealt with mail: ${shown.join(' · ')}`;
  services.chats.send({
    conversationId: openMailboxChat(services, view),
    authorId: systemId,
    kind: 'status',
    body: text,
    meta: { status: { type: 'note', text, details: { agentId: view.run.agentId } } },
    silent: false,
    runId,
  });
}

/** Each letter once, by its sender and subject where the turn has read it, with the weightiest that was done to it. */
function dealtWith({ runs }: Services, { run, crowd }: ColleagueView): string[] {
  const items = runs.items(run.id, { kinds: ['tool_call', 'tool_result'] });
  const results = new Map(
    items.flatMap(({ kind, data }) => (kind === 'tool_result' && data.ok ? [[data.callId, asText(data.output)]] : [])),
  );
  const heads = new Map<string, string>();
  const done = new Map<string, string>();
  /** A letter that was moved has another id. */
  const first = new Map<string, string>();
  for (const { kind, name = '', data } of items) {
    const [, app = '', tool = ''] = /^app\.([^.]+)\.(\w+)$/.exec(name) ?? [];
    const output = kind === 'tool_call' ? results.get(data.callId) : undefined;
    if (output === undefined || !crowd.includes(appSource(app))) continue;
    const { id, read } = asObject(data.args);
    const letter = first.get(asText(id)) ?? asText(id);
    if (tool === 'read') heads.set(letter, headOf(output));
    const deed = tool === 'mark' && read !== true ? undefined : deeds.get(tool);
    if (!deed) continue;
    const [, moved] = / (?:New )?id: (.+)$/.exec(output) ?? [];
    if (moved) first.set(moved, letter);
    if (weight.indexOf(deed) > weight.indexOf(done.get(letter) ?? '')) done.set(letter, deed);
  }
  return [...done].map(([letter, deed]) => `${heads.get(letter) ?? 'a letter'} (${deed})`);
}

/** A stranger's words, within a line of ours. */
function headOf(letter: string): string {
  const field = (name: string, max: number) =>
    plainSnippet(
      new RegExp(`^${name}: (.+)$`, 'm').exec(letter)?.[1]?.replace(/[<>]/g, (mark) => (mark === '<' ? '(' : ')')),
      max,
    );
  return `"${field('Subject', 80).replaceAll('"', "'") || 'no subject'}" from ${field('From', 80) || '?'}`;
}
