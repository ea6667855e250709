import type { LineCall, Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import { publishLine } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';

interface TalkerLinePlace {
  chatId: string;
  callId: string;
  agentId: string;
}

const unfinishedLink = /\b(?:https?|wss?):\/\/\S*$/;

/** An answer of the free voice as its agent's line in the chat, while the model still writes it. Devices read it aloud. */
export class TalkerLine {
  #id?: string;

  constructor(
    private readonly services: Services,
    private readonly place: TalkerLinePlace,
  ) {}

  /** What stands in the chat. */
  get shown(): Message | undefined {
    return this.#id ? this.services.chats.message(this.#id) : undefined;
  }

  /** Once the line stands, it stays its agent's. */
  speaks(agentId: string): void {
    if (!this.#id) this.place.agentId = agentId;
  }

  write(text: string): void {
    const { services } = this;
    const body = services.secrets.redactUnfinished(text.replace(unfinishedLink, '')).trim();
    const line = this.shown;
    if (!body || line?.body === body) return;
    if (!line) this.#post(body, 'streaming');
    else {
      services.chats.messageStore.update({ ...line, body });
      services.bus.emit('message.updated', { ...line, body });
    }
  }

  /** Without a text, a line that stands already goes. Gives the line that stays. */
  close(text: string, model?: string): Message | undefined {
    const { services } = this;
    const body = services.secrets.redact(text).trim();
    const line = this.shown;
    if (!body) {
      if (line) services.chats.removeMessage(line.id, line.authorId);
      return undefined;
    }
    if (!line) return this.#post(body, 'final', model);
    const finished: Message = { ...line, body, state: 'final', meta: { ...line.meta, ...(model && { model }) } };
    services.chats.messageStore.update(finished);
    publishLine(services, finished, { deliver: true, event: 'message.updated' });
    return finished;
  }

  #post(body: string, state: Message['state'], model?: string): Message | undefined {
    const { services } = this;
    const { chatId, callId, agentId } = this.place;
    const name = services.org.get(agentId)?.name;
    const call: LineCall = { id: callId, participant: `agent:${agentId}`, name, voice: 'talker' };
    const meta = { via: 'voice', call, ...(model && { model }) } as const;
    const post = () => services.chats.postAgentMessage(chatId, agentId, undefined, { body, state, meta });
    const line = guarded(services.log, 'call voice line not stored', post, { chatId });
    this.#id = line?.id;
    return line;
  }
}
