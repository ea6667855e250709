import { existsSync } from 'node:fs';
import { isPersonTextLine } from '../../../common/chats/line-rules.ts';
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import { isAudioOrVideo } from '../../media/facts/file-types.ts';
import type { Services } from '../../services.ts';

/** Holds a voice note back until its transcript is there, so that the agent wakes to words. */
export class HeldDictation {
  readonly #held = new Map<string, NodeJS.Timeout>();
  readonly #subscriptions: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly deliver: (line: Message) => void,
    private readonly waitMs = 60_000,
  ) {
    this.#subscriptions = [
      services.bus.on('message.updated', (line) => {
        if (hasText(line)) this.#release(line);
      }),
      services.bus.on('message.removed', ({ id }) => this.#drop(id)),
    ];
  }

  /** Says whether the line is held. */
  hold(line: Message): boolean {
    if (this.#held.has(line.id)) return true;
    if (!awaitsTranscript(this.services, line)) return false;
    this.#held.set(line.id, setTimeout(() => this.#release(line), this.waitMs).unref());
    return true;
  }

  dispose(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    for (const id of this.#held.keys()) this.#drop(id);
  }

  #release(line: Message): void {
    if (!this.#drop(line.id)) return;
    // Read anew: its chat may have another id by now.
    const deliver = () => this.deliver(this.services.chats.message(line.id) ?? line);
    guarded(this.services.log, 'held dictation not delivered', deliver, { messageId: line.id });
  }

  #drop(id: string): boolean {
    clearTimeout(this.#held.get(id));
    return this.#held.delete(id);
  }
}

function hasText(line: Message): boolean {
  return line.body.trim() !== '' || Boolean(line.meta.dictation);
}

function awaitsTranscript(services: Services, line: Message): boolean {
  if (!isPersonTextLine(line) || line.state !== 'final' || line.silent || hasText(line)) return false;
  const recording = line.attachments.find(({ mime }) => isAudioOrVideo(mime));
  if (!recording) return false;
  const { files } = services;
  try {
    // A file that is not on this disk yet is transcribed on the PC it comes from.
    if (!existsSync(files.path(recording.fileId)))
      return files.get(recording.fileId) !== undefined || line.authorId !== humanId;
    return services.stt.state() === 'ready';
  } catch {
    return false;
  }
}
