import type {
  ConversationItem,
  RealtimeClientEvent,
  RealtimeResponse,
  RealtimeServerEvent,
} from 'openai/resources/realtime/realtime';
import { asObject, asText, type JsonObject } from '../../common/json.ts';
import { Ear } from './ear.ts';
import type { Mind, Reply } from './live-voice.ts';
import { wordsOf } from './tone-speech.ts';

const pieceBytes = 9600;

type Said = RealtimeServerEvent extends infer Event ? (Event extends unknown ? Omit<Event, 'event_id'> : never) : never;

/** Speaks the events of OpenAI's realtime voice with one caller, in the types of its maker's own package. */
export function gptVoice(send: (message: object) => void, mind: Mind): (message: JsonObject) => void {
  let lastId = 0;
  const id = (kind: string) => `${kind}_${++lastId}`;
  const say = (event: Said) => send({ event_id: id('event'), ...event });
  const refuse = (code: string) =>
    say({ type: 'error', error: { type: 'invalid_request_error', code, message: `Refused: ${code}` } });

  let responding: { cancelled: boolean } | undefined;
  let answersByItself = true;
  let lastWords = '';
  const items = new Set<string>();

  const add = (item: ConversationItem) => {
    if (item.id) items.add(item.id);
    say({ type: 'conversation.item.added', item });
    say({ type: 'conversation.item.done', item });
  };

  async function respond(reply: Reply): Promise<void> {
    if (responding) return refuse('conversation_already_has_active_response');
    const mine = { cancelled: false };
    responding = mine;
    const [response_id, item_id] = [id('resp'), id('item')];
    const response = (status: RealtimeResponse['status'], output: ConversationItem[] = []): RealtimeResponse => ({
      id: response_id,
      object: 'realtime.response',
      status,
      output,
    });
    const place = { response_id, item_id, output_index: 0 };
    say({ type: 'response.created', response: response('in_progress') });
    const output: ConversationItem[] = [];
    if (typeof reply === 'object') {
      const call = { name: reply.call, call_id: id('call'), arguments: JSON.stringify(reply.args) };
      say({ type: 'response.function_call_arguments.done', ...place, ...call });
      output.push({ id: item_id, type: 'function_call', status: 'completed', ...call });
    } else if (reply) {
      items.add(item_id);
      const at = { ...place, content_index: 0 };
      const pcm = Buffer.from(await mind.speak(reply, 24_000));
      let transcript = '';
      for (let from = 0; from < pcm.length && !mine.cancelled; from += pieceBytes) {
        const words = wordsOf(reply, from / pcm.length, (from + pieceBytes) / pcm.length);
        transcript += words;
        say({ type: 'response.output_audio_transcript.delta', ...at, delta: words });
        const delta = pcm.subarray(from, from + pieceBytes).toString('base64');
        say({ type: 'response.output_audio.delta', ...at, delta });
        await new Promise((done) => setTimeout(done, 2));
      }
      say({ type: 'response.output_audio.done', ...at });
      say({ type: 'response.output_audio_transcript.done', ...at, transcript });
      const content = [{ type: 'output_audio' as const, transcript }];
      const status = mine.cancelled ? 'incomplete' : 'completed';
      output.push({ id: item_id, type: 'message', role: 'assistant', status, content });
    }
    responding = undefined;
    say({ type: 'response.done', response: response(mine.cancelled ? 'cancelled' : 'completed', output) });
  }

  let item_id = '';
  const ear = new Ear(24_000, {
    started(audio_start_ms) {
      item_id = id('item');
      if (responding) responding.cancelled = true;
      say({ type: 'input_audio_buffer.speech_started', item_id, audio_start_ms });
    },
    async ended(pcm, audio_end_ms) {
      const at = { item_id, content_index: 0 };
      say({ type: 'input_audio_buffer.speech_stopped', item_id, audio_end_ms });
      say({ type: 'input_audio_buffer.committed', item_id });
      const content = [{ type: 'input_audio' as const }];
      add({ id: item_id, type: 'message', role: 'user', status: 'completed', content });
      const transcript = await mind.hear(pcm, 24_000);
      const usage = { type: 'duration' as const, seconds: 1 };
      say({ type: 'conversation.item.input_audio_transcription.delta', ...at, delta: transcript });
      say({ type: 'conversation.item.input_audio_transcription.completed', ...at, transcript, usage });
      if (answersByItself) await respond(mind.reply(transcript));
    },
  });

  say({ type: 'session.created', session: { type: 'realtime' } });
  return (message) => {
    const event = message as unknown as RealtimeClientEvent;
    switch (event.type) {
      case 'session.update': {
        const { session } = event;
        const turns = session.type === 'realtime' ? session.audio?.input?.turn_detection : undefined;
        if (turns?.type === 'server_vad') answersByItself = turns.create_response !== false;
        return say({ type: 'session.updated', session });
      }
      case 'input_audio_buffer.append':
        return ear.push(Buffer.from(event.audio, 'base64'));
      case 'conversation.item.create': {
        const { content, output } = asObject(event.item);
        lastWords = asText(output) || (Array.isArray(content) ? asText(asObject(content[0]).text) : '');
        return add({ ...event.item, id: event.item.id ?? id('item') });
      }
      case 'conversation.item.delete':
        if (!items.delete(event.item_id)) return refuse('item_delete_invalid_item_id');
        return say({ type: 'conversation.item.deleted', item_id: event.item_id });
      case 'conversation.item.truncate': {
        const { item_id, content_index, audio_end_ms } = event;
        if (!items.has(item_id)) return refuse('item_truncate_invalid_item_id');
        return say({ type: 'conversation.item.truncated', item_id, content_index, audio_end_ms });
      }
      case 'response.create': {
        respond(mind.reply(lastWords));
        return;
      }
      case 'response.cancel':
        if (!responding) return refuse('response_cancel_not_active');
        responding.cancelled = true;
        return;
      default:
        return refuse('unknown_event');
    }
  };
}
