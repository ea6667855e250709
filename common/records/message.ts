import type { unsentNotes } from '../bridges/bridge-kinds.ts';
import { eachField, type Row } from '../columns.ts';
import type { DictationMarks, MarkRange } from '../dictation/marks.ts';
import { humanId, isPersonId } from '../ids.ts';
import type { CallLine, CallParticipant, CallRing } from './call.ts';
import type { ReplyMode } from './conversation.ts';
import { lineColumns } from './line-columns.ts';
import { type RecordOf, RowForm } from './record-of.ts';
import type { StoredFile } from './stored-file.ts';
import type { TaskResult, TaskStatus } from './task.ts';

export type AuthorKind = 'human' | 'agent' | 'system' | 'external';
interface LineKind {
  /**
   * Somebody says it: it is found by search, unread until it is read, and weighs as their words. Any other the app tells, by
   * `meta.status`.
   */
  isWords: boolean;
  /** It wakes whom it is for. */
  wakes: boolean;
  /** Its words may hold blocks, whose files belong to it. */
  hasBlocks: boolean;
  /** The company gets it from a member's PC, as a text. */
  fromMember: boolean;
}

/** A new sort of line is rather a text with something in its `meta`, or a status line of a type of its own. */
export const lineKinds = {
  text: { isWords: true, wakes: true, hasBlocks: true, fromMember: true },
  status: { isWords: false, wakes: false, hasBlocks: false, fromMember: false },
  /** A person's answer to an ask. */
  answer: { isWords: true, wakes: false, hasBlocks: false, fromMember: true },
  /** A task's card, which only earlier versions posted. */
  task: { isWords: true, wakes: false, hasBlocks: false, fromMember: false },
} as const satisfies Record<string, LineKind>;
export type MessageKind = keyof typeof lineKinds;
export type MessageState = 'final' | 'streaming' | 'failed' | 'stopped';

export interface Attachment {
  fileId: string;
  name: string;
  mime: string;
  size: number;
  width?: number;
  height?: number;
  durationMs?: number;
  /** On a photo that others read: its sender's own file, which also says where it was taken. */
  original?: string;
}

/** As the store has it. What a sender may say of it beside is for `readAttachments`. */
export function attachmentOf({ id, name, mime, size, width, height, durationMs }: StoredFile): Attachment {
  return eachField({ fileId: id, name, mime, size, width, height, durationMs, original: undefined });
}

/** The store has one id for each content, which may come under several names. */
export function withFiles(files: readonly Attachment[], added: readonly Attachment[]): Attachment[] {
  const isAdded = (file: Attachment) => added.some(({ fileId, name }) => fileId === file.fileId && name === file.name);
  return [...files.filter((file) => !isAdded(file)), ...added];
}

/** Whether a line carries a file as its sender has it: others get a photo as a copy without its place. */
export function isSentIn(sent: readonly Attachment[], { fileId, name }: Attachment): boolean {
  return sent.some((file) => (file.original ?? file.fileId) === fileId && file.name === name);
}

/** What a status line tells of; a "note" of anything else. */
export type StatusType =
  | 'note'
  | 'renamed'
  | 'unarchived'
  | 'member_added'
  | 'member_removed'
  | 'lead_changed'
  | 'schedule_created'
  | 'handoff'
  | 'task_done'
  /** An agent cannot answer yet. */
  | 'work_held';

export interface StatusLine {
  type: StatusType;
  text: string;
  details?: StatusDetails;
}

/** What the app knows of it besides. Lines of other versions may hold anything. */
export interface StatusDetails {
  by?: string;
  memberId?: string;
  /** The owner came into a chat among colleagues. */
  takeover?: boolean;
  agentId?: string;
  authorId?: string;
  /** Of work that changed hands. */
  from?: string;
  to?: string;
  taskId?: string;
  status?: TaskStatus;
  verification?: TaskResult['verification'];
  /** The line that asked for a task. */
  quote?: LineQuote;
  scheduleId?: string;
  nextAt?: number;
  callId?: string;
  device?: CallParticipant;
  left?: true;
  /** Ids of lines: what became of one, and the one whose place this holds. */
  edited?: string;
  deleted?: string;
  tombstone?: string;
  messageId?: string;
  seq?: number;
  at?: number;
  /** Why a chat has come back, and what has paused one. */
  reason?: string;
  guard?: string;
  /** Another model may answer than the one that was chosen. */
  offer?: { agentId: string; model: string };
  /** A step did not run, or was allowed. */
  blocked?: true;
  allowed?: true;
  /** An agent's new portrait. */
  avatar?: 'image';
  fileId?: string;
  replyMode?: ReplyMode;
  archived?: true;
  /** Earlier versions said so of a step that was cut off. */
  unknownEffect?: true;
}

export interface LineQuote {
  conversationId: string;
  messageId: string;
  seq: number;
  authorId: string;
  at: number;
}

export interface Speech {
  source: 'endpoint';
  live?: true;
  cut?: true;
}

export interface ModelHint {
  modelId?: string;
  effort?: string;
  temperature?: number;
  pinned?: true;
  /** The model could not answer, and the person let any other do it. */
  free?: true;
  /** The model is at home, which another PC may not know. */
  atHome?: true;
  /** By id, what is picked for other agents that the line addresses: all else is for the first. */
  others?: Record<string, ModelHint>;
}

/** On a line spoken in a call, and on the call's own record, which alone has `lines`. */
export interface LineCall {
  id: string;
  participant?: string;
  name?: string;
  /** Said at another PC than the one that held the call. */
  relay?: true;
  /** That one. It answers the line, or leaves it to whichever holds the call by then. Versions before 0.3.46 don't say. */
  to?: string;
  /** On an agent's message in a call: which voice reads it out, and whether that has happened. */
  voice?: 'realtime' | 'talker';
  spoken?: true;
  /** No device has read it out in time. */
  unheard?: true;
  lines?: CallLine[];
  /** On the record of a call that an agent rang. */
  ring?: CallRing;
  endedAt?: number;
}

/** With `via` "bridge": where the line came from. */
interface LineBridge {
  kind?: string;
  trusted?: boolean;
  /** The bridge, and the outside chat and message. */
  id?: string;
  chatId?: string;
  messageId?: number;
  senderId?: string;
  /** The person sent it over there. */
  owner?: true;
}

interface LineWay {
  /** The person was there when it went out. */
  isThere: boolean;
  /** What stands under their name orders and answers something. */
  orders: boolean;
}

/** How a line came that nobody typed into a chat's page. */
export const lineWays = {
  voice: { isThere: true, orders: true },
  /** The bubble of the phone's app: a line that was written on a phone's page doesn't say so. */
  phone: { isThere: true, orders: true },
  schedule: { isThere: false, orders: true },
  bridge: { isThere: true, orders: true },
  script: { isThere: false, orders: false },
} as const satisfies Record<string, LineWay>;

/**
 * What a line says beside its words. An agent reads each line once: of what is added here later, it learns by a note
 * alone (`LineChange` in `line-rules.ts`).
 */
export interface MessageMeta {
  status?: StatusLine;
  via?: keyof typeof lineWays;
  speech?: Speech;
  marks?: DictationMarks;
  /** On a person's line: where it holds what they pasted, which may be somebody else's words. */
  pasted?: MarkRange[];
  /** On a person's line: how long it had waited on their device for a link (`writtenAt`). */
  waitedMs?: number;
  /** Set once a voice note has been heard, or could not be: at home, where `elsewhere` names who could. */
  dictation?: { fileId: string; failed?: true; elsewhere?: string };
  modelHint?: ModelHint;
  /** The model that wrote the line. */
  model?: string;
  effort?: string;
  temperature?: number;
  /** Ids of the secrets handed over with the line. */
  secrets?: string[];
  ultra?: true;
  /** The schedule and the planned time that posted the line. */
  scheduleId?: string;
  plannedAt?: number;
  call?: LineCall;
  bridge?: LineBridge;
  /** On a line of a chat that goes on in Telegram, which has not taken it yet, or never will. */
  unsent?: keyof typeof unsentNotes;
  /**
   * On the person's answer to an ask, also one that they typed into the chat. `byApp`: a mini-app wrote it. `byAgent`:
   * that agent gave it in their name.
   */
  answer?: { blockKey: string; taskId?: string; summary: string; question?: string; byApp?: true; byAgent?: string };
  /** On a person's line: somebody else wrote it. */
  passedOn?: true;
  /**
   * On an agent's line: the colleagues for whom it speaks, where its turn was on another PC or a voice said it. On a
   * person's: who wrote what they passed on without a word of their own.
   */
  behind?: string[];
  /** On an agent's line: the model at home that the person had picked for the words it answers, so no other is told of it. */
  toldAtHome?: string;
  /** On a person's answer to what an agent asked for colleagues: their matter goes on with it. */
  answersFor?: string[];
  /** On a line that an agent had planned: the lines of turns for others that the owner had answered then. */
  answers?: string[];
  /** With `behind`: the newest line of others that the agent had read there. */
  readThere?: string;
  /**
   * The PC at which it was written: the one that its agent worked on, or at which the owner sat. Its paths and "here" mean
   * that one. Versions before 0.3.49 don't say, and phones have none.
   */
  pc?: string;
  /** Its words reach the agent with a task, so a start does not deliver it as an unanswered line. */
  withTask?: true;
  /** On an agent's line in a chat of several people: whom its question is for. */
  asks?: string;
  /** On an agent's line: its question is an offer, and nobody waits for the answer. */
  offer?: true;
  /** Brought over from somewhere else. */
  imported?: true;
  /** An answer that was posted behind lines which others wrote meanwhile: when it was begun. */
  begunAt?: number;
  /** Why an answer failed. */
  error?: string;
  /** When it is tried again, if the app stands at work then. */
  nextTry?: number;
  /** It failed because its model's context is too small: the tokens it needs, and that model. */
  modelContextRequired?: number;
  modelContextRejected?: string;
}

export interface Message extends RecordOf<typeof lineColumns> {
  /** Its place in the chat on this PC. */
  seq: number;
}

/** One that only a newer version knows is words that ask nothing of this one. */
export function kindOf({ kind }: Pick<Message, 'kind'>): LineKind {
  return Object.hasOwn(lineKinds, kind) ? lineKinds[kind] : lineKinds.task;
}

export function isWords(line: Pick<Message, 'kind'>): boolean {
  return kindOf(line).isWords;
}

/** The person was not there when their line went out. */
export function isSentAlone({ meta: { via } }: Pick<Message, 'meta'>): boolean {
  return wayOf(via)?.isThere === false;
}

/** A line under a person's name orders and answers nothing in it when a script or somebody else wrote it. */
export function isInOwnWords({ meta: { via, passedOn } }: Pick<Message, 'meta'>): boolean {
  return wayOf(via)?.orders !== false && !passedOn;
}

/** A newer version may know more of them. */
function wayOf(via: MessageMeta['via']): LineWay | undefined {
  return via && lineWays[via];
}

/**
 * Whether a partner wrote it, who leads the company with the owner, at a PC of their own that holds all of it. No line that
 * comes from a phone or from a member's PC says at which PC its person sat.
 */
export function isPartnersLine({ authorId, meta }: Pick<Message, 'authorId' | 'meta'>): boolean {
  return isPersonId(authorId) && meta.pc !== undefined;
}

/** The words of whoever leads the company, whose wish they are. */
export function isOwnersOwn(line: Pick<Message, 'authorId' | 'meta'>): boolean {
  return (line.authorId === humanId || isPartnersLine(line)) && isInOwnWords(line);
}

export interface Draft {
  /** None where an older app has typed it. */
  id?: string;
  text: string;
  attachments: Attachment[];
  /** The secrets handed over with the line. */
  secretIds: string[];
}

/** Between a line and its row, but for its place. */
export const lineForm = new RowForm(lineColumns);

export function messageFromRow(row: Row): Message {
  return lineForm.read(row, { seq: Number(row.seq ?? 0) });
}
