import { errorText } from '../../../../../common/errors.ts';
import { newId } from '../../../../../common/ids.ts';
import type { Attachment, Message } from '../../../../../common/records/message.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';
import type { RpcClient } from '../../../foundation/link/rpc-client.ts';
import { isPassingFailure } from '../../../foundation/link/rpc-error.ts';
import type { Talk } from './talk.ts';

const awaitMs = 2 * minuteMs;

export interface PersonLinesNeeds {
  rpc: Pick<RpcClient, 'call'>;
  /** Pictures of what the person shows. */
  shown(chatId: string): Promise<Attachment[]>;
  /** An agent works on something for the chat. */
  isAtWork(chatId: string): boolean;
  sent?(line: Message): void;
}

interface PersonLinesEvents {
  changed(): void;
  /** What was said is lost, and may be said again. */
  missed(): void;
  /** The chat takes no lines. */
  refused(talk: Talk, why: string): void;
}

/** Sends what the person says, line by line. */
export class PersonLines {
  constructor(
    private readonly needs: PersonLinesNeeds,
    private readonly events: PersonLinesEvents,
  ) {}

  /** What is said while a line is on its way goes out after it, as one. */
  say(talk: Talk, text: string): void {
    talk.pending.push(text);
    talk.sent = Promise.all([talk.sent, this.#sendPending(talk)]);
  }

  /** Nobody here could hear the words. */
  sendRecording(talk: Talk, fileId: string): void {
    const recording = { fileId, name: 'Utterance.wav', mime: 'audio/wav', size: 0 };
    const sending = this.#send(talk, '', [recording]).then(() => this.#sendPending(talk));
    talk.sent = Promise.all([talk.sent, sending]);
  }

  async #sendPending(talk: Talk): Promise<void> {
    while (talk.sending === 0 && talk.pending.length > 0 && !talk.isEnded) {
      await this.#send(talk, talk.pending.splice(0).join('\n'));
    }
  }

  async #send(talk: Talk, body: string, recordings: Attachment[] = []): Promise<void> {
    const { chatId: conversationId, callId, wasCut } = talk;
    talk.sending++;
    talk.wasCut = false;
    this.events.changed();
    try {
      const shown = await this.needs.shown(conversationId).catch(() => []);
      const attachments = [...recordings, ...shown];
      const speech = { source: 'endpoint', live: true, ...(wasCut && { cut: true }), ...(callId && { call: callId }) };
      const line = { conversationId, body, speech, clientId: newId('req') };
      const sent = await this.needs.rpc.call('messages.send', {
        ...line,
        ...(attachments.length > 0 && { attachments }),
      });
      if (!talk.hasSent(sent)) return;
      this.needs.sent?.(sent);
      // Nobody works on what nobody has heard.
      if (recordings.length === 0) this.#await(talk);
    } catch (error) {
      if (isPassingFailure(error) || recordings.length > 0) this.events.missed();
      else this.events.refused(talk, errorText(error));
    } finally {
      talk.sending--;
      this.events.changed();
    }
  }

  /** Until an answer comes, or for as long as somebody works on one. */
  #await(talk: Talk): void {
    const mine = {};
    talk.awaited = mine;
    const look = () => {
      if (talk.awaited !== mine || talk.isEnded) return;
      if (this.needs.isAtWork(talk.chatId)) setTimeout(look, awaitMs);
      else {
        talk.awaited = undefined;
        this.events.changed();
      }
    };
    setTimeout(look, awaitMs);
  }
}
