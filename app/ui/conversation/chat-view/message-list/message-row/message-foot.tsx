import { bridgeName, unsentNotes } from '../../../../../../common/bridges/bridge-kinds.ts';
import { lineLevels, messageLevel } from '../../../../../../common/chats/line-levels.ts';
import type { LineReceipt } from '../../../../../../common/chats/method-answers.ts';
import type { ModelHint } from '../../../../../../common/records/message.ts';
import { isLate } from '../../../../../../common/schedules/late.ts';
import { temperatureText } from '../../../../../../common/text/temperature-text.ts';
import { Icon } from '../../../../controls/icon.tsx';
import type { IconName } from '../../../../controls/icon-names.ts';
import { lazyView } from '../../../../controls/lazy.tsx';
import { Tag } from '../../../../controls/tag.tsx';
import { fullTime, pastTime, timeOfDay } from '../../../../controls/time-texts.ts';
import { chatsById } from '../../../../data/chats/chat-store.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { isOwnLine } from '../../../../data/lines/line.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { modelList } from '../../../../data/models.ts';
import { runsInChat } from '../../../../data/organisation.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { begunOf } from '../steady-drafts.ts';
import { answeredByTag, pickedModelTag } from './model-tags.ts';
import { Receipt } from './receipt.tsx';
import './message-foot.css';
import type { ComponentChildren } from 'preact';

const LazyWritingMark = lazyView(
  async () => (await import('./writing-mark.tsx')).WritingMark,
  () => <span class="still-writing" role="img" aria-label="Still writing" />,
);

export interface RowFacts {
  message: Line;
  /** The model that was picked for the person's line before this answer. */
  suggested?: ModelHint;
  /** Which other devices hold the line. */
  held?: LineReceipt;
}

/** The line under a message. The tools stand on its inner side, where their coming and going moves nothing. */
export function MessageFoot({ message, suggested, held, tools }: RowFacts & { tools?: ComponentChildren }) {
  const { state, meta, createdAt, editedAt } = message;
  const own = isOwnLine(message);
  const tag = pickedModelTag(meta.modelHint, modelName) ?? answeredByTag(message, suggested, modelName);
  if (state === 'streaming') return <StillWriting authorId={message.authorId} />;
  return (
    <footer class="message-foot">
      {own && tools}
      {marksOf(message).map(([name, title]) => (
        <Icon key={title} name={name} size={13} title={title} />
      ))}
      {tag && <Tag title={tag.title}>{tag.label}</Tag>}
      <time title={timeTitle(message)}>{timeOfDay(createdAt)}</time>
      {meta.plannedAt !== undefined && isLate(meta.plannedAt, createdAt) && (
        <span title={`Scheduled for ${fullTime(meta.plannedAt)}`}>meant for {pastTime(meta.plannedAt, createdAt)}</span>
      )}
      {editedAt !== undefined && <span title={`Edited ${fullTime(editedAt)}`}>edited</span>}
      {meta.imported && <span title="Imported from a chat folder (another device or an export)">imported</span>}
      {meta.unsent && <span title="The details of the chat say why">{unsentNotes[meta.unsent]}</span>}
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

/** Somebody was at work when it was written, and has said nothing since. */
function waitsForTurn({ conversationId, createdAt, seq }: Line): boolean {
  const chat = chatsById.get(conversationId);
  const readers = runsInChat(conversationId).filter(({ startedAt }) => startedAt < createdAt);
  return readers.some(
    ({ agentId }) =>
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

function marksOf(line: Line): [IconName, string][] {
  const { authorKind, meta } = line;
  const { via, ultra, call, bridge } = meta;
  const level = messageLevel(line);
  const marks: [IconName, string][] = [];
  // What is said in a call is silent anyway.
  if (level !== 'normal' && !(line.silent && call))
    marks.push([lineLevels[level].chosen.mark, lineLevels[level].label]);
  if (ultra) marks.push(['lightning', 'Ultra suggested']);
  if (via === 'script') marks.push(['terminal-window', 'Sent by a script']);
  if (via === 'schedule') marks.push(['clock', 'Scheduled']);
  if (via === 'voice')
    marks.push(call ? ['phone', ['Said in the call', call.name].filter(Boolean).join(' · ')] : ['microphone', 'Voice']);
  if (via === 'bridge' && authorKind === 'human') marks.push(['chat-circle', `Sent from ${bridgeName(bridge?.kind)}`]);
  return marks;
}

function timeTitle({ createdAt, meta: { model, effort, temperature } }: Line): string {
  const writer = model && [model, effort].filter(Boolean).join(' ');
  const warmth = model && temperature !== undefined && `temperature ${temperatureText(temperature)}`;
  return [fullTime(createdAt), writer, warmth].filter(Boolean).join(' · ');
}

function modelName(id: string): string | undefined {
  return modelList.value.find((model) => model.id === id)?.name;
}
