import './message-foot.css';
import type { ComponentChildren } from 'preact';
import { bridgeName, unsentNotes } from '../../../../../../common/bridges/bridge-kinds.ts';
import { lineLevels, messageLevel } from '../../../../../../common/chats/line-levels.ts';
import type { LineReceipt } from '../../../../../../common/chats/method-answers.ts';
import { humanId } from '../../../../../../common/ids.ts';
import type { Member } from '../../../../../../common/records/conversation.ts';
import type { MetaWith } from '../../../../../../common/records/line-columns.ts';
import type { lineWays, ModelHint } from '../../../../../../common/records/message.ts';
import { isLate } from '../../../../../../common/schedules/late.ts';
import { temperatureText } from '../../../../../../common/text/temperature-text.ts';
import { Icon } from '../../../../controls/icon.tsx';
import type { IconName } from '../../../../controls/icon-names.ts';
import { lazyView } from '../../../../controls/lazy.tsx';
import { Tag } from '../../../../controls/tag.tsx';
import { fullTime, pastTime, timeOfDay } from '../../../../controls/time-texts.ts';
import { activeMembers } from '../../../../data/chats/chat-members.ts';
import { chatsById } from '../../../../data/chats/chat-store.ts';
import { companyIsAway } from '../../../../data/company-pcs.ts';
import { isOwnLine, isSending, type Line } from '../../../../data/lines/line.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { systemInfo } from '../../../../data/load/store-state.ts';
import { modelList } from '../../../../data/models.ts';
import { allAgentsById, runsInChat } from '../../../../data/organisation.ts';
import { waitWords } from '../../../../data/wait-words.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { begunOf } from '../steady-drafts.ts';
import { answeredByTag, pickedModelTag } from './model-tags.ts';

const LazyWritingMark = lazyView(
  async () => (await import('./writing-mark.tsx')).WritingMark,
  () => <span class="still-writing" role="img" aria-label="Still writing" />,
);

const marks: Record<ReceiptState, { name: IconName; title: string }> = {
  transcribing: { name: 'clock', title: 'Transcribing…' },
  sending: { name: 'clock', title: 'Sending…' },
  waiting: { name: 'clock', title: 'Sending – goes by itself as soon as a device answers' },
  sent: { name: 'check', title: 'Sent – stored on the connected device' },
  delivered: { name: 'checks', title: 'Delivered – it is on the device of everyone it is for' },
  seen: { name: 'checks', title: 'Seen – the agent had it in its model call' },
};

export interface RowFacts {
  message: Line;
  /** The model that was picked for the person's line before this answer. */
  suggested?: ModelHint;
  /** Which other devices hold the line. */
  held?: LineReceipt;
}

/** The line under a message. The tools stand on its inner side, where their coming and going moves nothing. */
export function MessageFoot({ message, suggested, held, tools }: RowFacts & { tools?: ComponentChildren }) {
  const { state, meta, createdAt } = message;
  const own = isOwnLine(message);
  const tag = pickedModelTag(meta.modelHint, modelName) ?? answeredByTag(message, suggested, modelName);
  const shown = Object.values(signs).map((sign) => sign(message) || none);
  if (state === 'streaming') return <StillWriting authorId={message.authorId} />;
  return (
    <footer class="message-foot">
      {own && tools}
      {shown.map(
        ([title, icon, , tone]) =>
          icon && <Icon key={title} class={tone && `toned tone-${tone}`} name={icon} size={13} title={title} />,
      )}
      {tag && <Tag title={tag.title}>{tag.label}</Tag>}
      <time title={timeTitle(message)}>{timeOfDay(createdAt)}</time>
      {shown.map(([title, , word]) => word && <span title={title}>{word}</span>)}
      {own && waitsForTurn(message) && (
        <span
          title={`It is read ${lineLevels[messageLevel(message)].reaches === 'idle' ? 'after this work' : 'at the next step'}`}
        >
          waiting
        </span>
      )}
      {own ? <Receipt message={message} held={held} /> : tools}
    </footer>
  );
}

/** Somebody was at work when it was written, and has neither taken it in nor said anything since. */
function waitsForTurn({ conversationId, createdAt, seq }: Line): boolean {
  const chat = chatsById.get(conversationId);
  const readers = runsInChat(conversationId).filter(({ startedAt }) => startedAt < createdAt);
  return readers.some(
    ({ agentId, heard }) =>
      (heard?.[conversationId] ?? 0) < createdAt &&
      chat?.members.some(({ memberId, readSeq }) => memberId === agentId && readSeq < seq) &&
      !linesOf(conversationId).some((line) => line.authorId === agentId && begunOf(line) > createdAt),
  );
}

/** Has the height of the line that takes its place. */
function StillWriting({ authorId }: Pick<Line, 'authorId'>) {
  return (
    <footer class="message-foot">
      {rpc.isOpen ? (
        <LazyWritingMark authorId={authorId} />
      ) : (
        <span class="broken-off">
          <Icon name="wifi-slash" size={13} /> Unfinished – the connection was lost
        </span>
      )}
    </footer>
  );
}

/** An icon before the time, or a word behind it. */
type Sign = [title: string, icon: IconName | '', word?: string, tone?: string];

const none: Sign = ['', ''];

const signs: Record<'level' | 'edited' | MetaWith<{ page: 'foot' }>, (line: Line) => Sign | false | undefined> = {
  level(line) {
    const level = messageLevel(line);
    // What is said in a call is silent anyway.
    const isChosen = level !== 'normal' && !(line.silent && line.meta.call);
    if (!isChosen) return false;
    const { label, chosen } = lineLevels[level];
    return [label, chosen.mark, '', chosen.markTone];
  },
  ultra: ({ meta }) => meta.ultra && ['Ultra suggested', 'lightning'],
  via: (line) => line.meta.via && waySigns[line.meta.via]?.(line),
  plannedAt: ({ createdAt, meta: { plannedAt = createdAt } }) =>
    isLate(plannedAt, createdAt) && [
      `Scheduled for ${fullTime(plannedAt)}`,
      '',
      `meant for ${pastTime(plannedAt, createdAt)}`,
    ],
  edited: ({ editedAt }) => editedAt !== undefined && [`Edited ${fullTime(editedAt)}`, '', 'edited'],
  imported: ({ meta }) =>
    meta.imported && ['Imported from a chat folder (another device or an export)', '', 'imported'],
  unsent: ({ meta: { unsent } }) => unsent && ['The details of the chat say why', '', unsentNotes[unsent]],
};

const waySigns: Record<keyof typeof lineWays, (line: Line) => Sign | false> = {
  script: () => ['Sent by a script', 'terminal-window'],
  schedule: () => ['Scheduled', 'clock'],
  voice: ({ meta: { call } }) =>
    call ? [['Said in the call', call.name].filter(Boolean).join(' · '), 'phone'] : ['Voice', 'microphone'],
  bridge: ({ authorKind, meta }) =>
    authorKind === 'human' && [`Sent from ${bridgeName(meta.bridge?.kind)}`, 'chat-circle'],
  phone: () => false,
};

function timeTitle({ createdAt, meta: { model, effort, temperature } }: Line): string {
  const writer = model && [model, effort !== 'none' && effort].filter(Boolean).join(' ');
  const warmth = model && temperature !== undefined && `temperature ${temperatureText(temperature)}`;
  return [fullTime(createdAt), writer, warmth].filter(Boolean).join(' · ');
}

function modelName(id: string): string | undefined {
  return modelList.value.find((model) => model.id === id)?.name;
}

type ReceiptState = 'transcribing' | 'sending' | 'waiting' | 'sent' | 'delivered' | 'seen';

function Receipt({ message, held }: { message: Line; held?: LineReceipt }) {
  const chat = chatsById.get(message.conversationId);
  const state = receiptState(message, chat ? activeMembers(chat) : [], livesOnThisPc, held?.members);
  const isHere = state === 'sent' && chat?.ofCompany && !held?.on.length && companyIsAway.value;
  const waits = isHere ? waitWords.get()?.waitText('companyAway') : undefined;
  const { name, title } = waits ? { name: 'clock' as const, title: waits } : marks[state];
  return (
    <Icon class={state} size={14} name={name} title={held?.on.length ? `${title} · on ${held.on.join(', ')}` : title} />
  );
}

/** Also an archived one: what it has read stays read. */
export function livesOnThisPc(agentId: string): boolean {
  const agent = allAgentsById.value.get(agentId);
  const thisPc = systemInfo.value?.deviceId;
  return agent !== undefined && thisPc !== undefined && (agent.deviceId ?? thisPc) === thisPc;
}

/** How far one of the person's own lines has come. Agents at home on this PC have it; of others, `reached` tells. */
export function receiptState(
  line: Line,
  members: readonly Member[],
  livesHere: (id: string) => boolean,
  reached: readonly string[] = [],
): ReceiptState {
  if (isSending(line)) return line.meta.pending ?? 'sending';
  const { mentions, seq } = line;
  const readers = members.filter(
    ({ memberId }) => memberId !== humanId && (mentions.length === 0 || mentions.includes(memberId)),
  );
  if (readers.length === 0 || !readers.every(({ memberId }) => livesHere(memberId) || reached.includes(memberId)))
    return 'sent';
  if (!readers.every(({ memberId }) => livesHere(memberId))) return 'delivered';
  const hasRead = ({ readSeq }: Member) => readSeq >= seq;
  return (mentions.length > 0 ? readers.every(hasRead) : readers.some(hasRead)) ? 'seen' : 'delivered';
}
