import { asObject, asObjects, asText, type JsonObject } from '../../common/json.ts';
import { Ear } from './ear.ts';
import type { Mind, Reply } from './live-voice.ts';
import { wordsOf } from './tone-speech.ts';

const pieceBytes = 9600;

/** Speaks the messages of Gemini Live with one caller. */
export function geminiVoice(send: (message: object) => void, mind: Mind): (message: JsonObject) => void {
  let answer = 0;
  let speaking = false;
  let calls = 0;
  const content = (serverContent: object) => send({ serverContent });

  const interrupt = () => {
    answer++;
    if (speaking) content({ interrupted: true });
    speaking = false;
  };

  async function respond(reply: Reply): Promise<void> {
    if (reply === undefined) return;
    if (typeof reply === 'object') {
      return send({ toolCall: { functionCalls: [{ id: `call_${++calls}`, name: reply.call, args: reply.args }] } });
    }
    const mine = ++answer;
    const pcm = Buffer.from(await mind.speak(reply, 24_000));
    speaking = true;
    for (let at = 0; at < pcm.length; at += pieceBytes) {
      if (mine !== answer) return;
      content({ outputTranscription: { text: wordsOf(reply, at / pcm.length, (at + pieceBytes) / pcm.length) } });
      const data = pcm.subarray(at, at + pieceBytes).toString('base64');
      content({ modelTurn: { role: 'model', parts: [{ inlineData: { mimeType: 'audio/pcm;rate=24000', data } }] } });
      await new Promise((done) => setTimeout(done, 2));
    }
    if (mine !== answer) return;
    speaking = false;
    content({ generationComplete: true });
    content({ turnComplete: true });
  }

  const ear = new Ear(16_000, {
    started: interrupt,
    async ended(pcm) {
      const text = await mind.hear(pcm, 16_000);
      if (!text) return;
      content({ inputTranscription: { text } });
      await respond(mind.reply(text));
    },
  });

  return (message) => {
    const { setup, clientContent, realtimeInput, toolResponse } = message;
    if (setup) return send({ setupComplete: {} });
    if (realtimeInput) ear.push(Buffer.from(asText(asObject(asObject(realtimeInput).audio).data), 'base64'));
    if (clientContent) {
      interrupt();
      const { turns, turnComplete } = asObject(clientContent);
      const words = asObjects(asObjects(turns).at(-1)?.parts).map(({ text }) => asText(text));
      if (turnComplete === true) void respond(mind.reply(words.join(' ')));
    }
    for (const { response } of asObjects(asObject(toolResponse).functionResponses)) {
      void respond(mind.reply(JSON.stringify(response)));
    }
  };
}
