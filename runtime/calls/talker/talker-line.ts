import type { LineCall, Message } from '../../../common/records/message.ts';
import { cutOpenUrl } from '../../../common/text/cut-open-url.ts';
import { guarded } from '../../../machine/log/log.ts';
import { publishLine } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';
import { behindAgain } from '../../turns/input/answered-line.ts';
import { voiceLineAskers } from '../words/voice-line-askers.ts';

interface TalkerLinePlace {
  chatId: string;
  callId: string;
  agentId: string;
  /** Called with its id, before anybody reads it whole. */
  posted(id: string): void;
}

/** What one agent says by the free voice, as its line in the chat while the model still writes it. Devices read it aloud. */
export class TalkerLine {
  id?: string;
  isClosed = false;

  constructor(
    private readonly services: Services,
    private readonly place: TalkerLinePlace,
  ) {}

  /** What stands in the chat. */
  get shown(): string {
    return this.#line()?.body ?? '';
  }

  write(text: string): void {
    const { services } = this;
    const body = services.secrets.redactUnfinished(cutOpenUrl(text)).trim();
    const line = this.#line();
    if (!body || body === line?.body) return;
    if (!line) this.#post(body);
    else {
      services.chats.messageStore.update({ ...line, body });
      services.bus.emit('message.updated', { ...line, body });
    }
  }

  /** Without a text, a line that stands already goes. Says whether one stays. */
  close(text = this.shown, model?: string): boolean {
    const { services } = this;
    this.isClosed = true;
    const body = services.secrets.redact(text).trim();
    const written = this.#line();
    if (!body && written) services.chats.removeMessage(written.id, written.authorId);
    const line = body ? (written ?? this.#post(body)) : undefined;
    if (!line) return false;
    const behind = [...new Set([...(line.meta.behind ?? []), ...behindAgain(services, line.conversationId, body)])];
    const meta = { ...line.meta, ...(model && { model }), ...(behind.length > 0 && { behind }) };
    const finished: Message = { ...line, body, state: 'final', meta };
    services.chats.messageStore.update(finished);
    // Others get it once it was heard.
    publishLine(services, finished, { deliver: false, event: 'message.updated' });
    return true;
  }

  #line(): Message | undefined {
    return this.id ? this.services.chats.message(this.id) : undefined;
  }

  #post(body: string): Message | undefined {
    const { services } = this;
    const { chatId, callId, agentId } = this.place;
    const name = services.agents.get(agentId)?.name;
    const call: LineCall = { id: callId, participant: `agent:${agentId}`, name, voice: 'talker' };
    const meta = { via: 'voice', call, ...voiceLineAskers(services, this.place, body) } as const;
    const answer = { body, state: 'streaming', meta } as const;
    const post = () => services.chats.postAgentMessage(chatId, agentId, undefined, answer);
    const line = guarded(services.log, 'call voice line not stored', post, { chatId });
    this.id = line?.id;
    if (line) this.place.posted(line.id);
    return line;
  }
}
