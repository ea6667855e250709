import { setTimeout as delay } from 'node:timers/promises';
import { deferred } from '../../../common/deferred.ts';
import { newId } from '../../../common/ids.ts';
import { uploadLimits } from '../../../common/methods/files.ts';
import { waitReason } from '../../../common/org/line-waits.ts';
import type { HeldWork, OpenWorkEntry } from '../../../common/records/activity.ts';
import type { TaskView } from '../../../common/records/task.ts';
import { pcm16Wav } from '../../../common/sound/wav.ts';
import { maxQuickText } from '../../../common/tasks/steps.ts';
import { brief, lastChars, oneLine } from '../../../common/text/cut-text.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';
import type { Shot } from './bubble.ts';
import type { Recording } from './recording.ts';

const uploadMs = minuteMs;
const hearMs = 5 * minuteMs;
const chatMs = 20 * secondMs;
const lookMs = 300;
/** Whoever finds the agent for a task may think for longer. */
const placeMs = 15 * secondMs;
/** By then an agent has it, and its first turn has begun or failed. */
const startsMs = 3 * minuteMs;
const longestBefore = 2000;
const longestBeginning = 300;

interface NamedFile {
  name: string;
  mime: string;
  data: Uint8Array;
}

/** What the bubble has the company do. */
export class BubbleWork {
  /** A recording that breaks off in the middle goes on from there. */
  readonly #heard = new WeakMap<Recording, { words: string; bytes: number }>();

  constructor(private readonly rpc: Pick<RuntimeClient, 'call' | 'on' | 'subscribe'>) {}

  /** `unasked` when nobody waits for it: then what may have been billed before is not sent out again. */
  async hear(recording: Recording, { unasked = false } = {}): Promise<string> {
    const heard = this.#heard.get(recording) ?? { words: '', bytes: 0 };
    this.#heard.set(recording, heard);
    while (heard.bytes < recording.bytes) {
      const sound = recording.part(heard.bytes);
      const file = { name: `dictation-${Date.now()}.wav`, mime: 'audio/wav', data: pcm16Wav([sound]) };
      const before = lastChars(heard.words, longestBefore);
      const asked = { fileId: await this.#upload(file), ...(before && { before }), ...(unasked && { unasked }) };
      const { text } = await this.rpc.call('voice.transcribe', asked, hearMs);
      // Each line of a text would become a task of its own.
      heard.words = oneLine(`${heard.words} ${text}`);
      heard.bytes += sound.length;
    }
    return heard.words;
  }

  async addTask(
    { text, shots, clientId }: { text: string; shots: readonly Shot[]; clientId: string },
    recordings: readonly Recording[],
  ): Promise<{ id?: string }> {
    const isLong = text.trim().length > maxQuickText;
    const files: NamedFile[] = [
      ...(isLong ? [{ name: 'to-do.txt', mime: 'text/plain', data: Buffer.from(text) }] : []),
      ...shots.map(({ data, mime }, index) => ({ name: `screen-${index + 1}.${extension(mime)}`, mime, data })),
      ...recordings.map((one, index) => ({ name: `dictation-${index + 1}.wav`, mime: 'audio/wav', data: one.wav() })),
    ];
    const attachments: { fileId: string; name: string }[] = [];
    for (const file of files) attachments.push({ fileId: await this.#upload(file), name: file.name });
    const said = isLong ? `${brief(text, longestBeginning)} (all of it is in to-do.txt)` : text.trim();
    const line = { text: said, attachments, clientId, from: 'float' as const };
    const { tasks } = await this.rpc.call('tasks.addLine', line, minuteMs);
    return { id: tasks[0]?.id };
  }

  /**
   * Where an agent can be called about a task: in the task's own chat, so that it knows what the call is about. Nothing
   * without an agent.
   */
  async chatAbout(taskId: string): Promise<string | undefined> {
    const { assigneeKind, assigneeId } = await this.#placed(taskId);
    const { id, members } = await this.rpc.call('chats.thread', { taskId }, chatMs);
    if (members.some(({ kind, leftAt }) => kind === 'agent' && leftAt === undefined)) return id;
    const isAgents = assigneeKind === 'agent' && assigneeId;
    return isAgents ? (await this.rpc.call('chats.direct', { memberId: assigneeId }, chatMs)).id : undefined;
  }

  /** Why nothing can run a new task, as soon as that shows. */
  async whyHeld(taskId: string): Promise<string | undefined> {
    const { promise, resolve } = deferred<string>();
    const stop = this.rpc.on('agent.activity', (data) => {
      // It goes out with the work that is open.
      const { open = [] } = data as { open?: OpenWorkEntry[] };
      const held = open.find((one) => one.held?.taskIds.includes(taskId))?.held;
      if (held && !isOverSoon(held)) resolve(waitReason(held.cause, held));
    });
    const letGo = await this.rpc.subscribe('org');
    try {
      return await Promise.race([promise, delay(startsMs, undefined, { ref: false })]);
    } finally {
      stop();
      letGo();
    }
  }

  /** A new task gets its agent a moment after it was made. */
  async #placed(id: string): Promise<TaskView> {
    for (let waited = 0; ; waited += lookMs) {
      const task = await this.rpc.call('tasks.get', { id }, chatMs);
      if (task.assigneeKind !== 'team' || waited >= placeMs) return task;
      await delay(lookMs);
    }
  }

  /** An hour of sound is more than one call takes. */
  async #upload({ name, mime, data }: NamedFile): Promise<string> {
    const { chunkBytes } = uploadLimits;
    const bytes = Buffer.from(data.buffer, data.byteOffset, data.length);
    if (bytes.length <= chunkBytes) {
      const file = { name, mime, dataBase64: bytes.toString('base64') };
      return (await this.rpc.call('files.upload', file, uploadMs)).id;
    }
    const uploadId = newId('up');
    for (let index = 0; ; index++) {
      const end = (index + 1) * chunkBytes;
      const final = end >= bytes.length;
      const dataBase64 = bytes.toString('base64', index * chunkBytes, Math.min(end, bytes.length));
      const chunk = { uploadId, index, dataBase64, name, mime, ...(final && { final }) };
      const receipt = await this.rpc.call('files.uploadChunk', chunk, uploadMs);
      if (final) return 'file' in receipt && receipt.file ? receipt.file.id : '';
    }
  }
}

function isOverSoon({ cause, until = 0 }: HeldWork): boolean {
  return cause === 'crowded' || (cause === 'resting' && until < Date.now() + minuteMs);
}

const extension = (mime: string) => (mime === 'image/jpeg' ? 'jpg' : 'png');
