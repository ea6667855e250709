import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { VoiceControl } from '../../../common/calls/call-constants.ts';
import { LiveService } from '../../../fakes/live-voice/live-service.ts';
import { LiveVoice, type Mind } from '../../../fakes/live-voice/live-voice.ts';
import { hearTones, speakTones } from '../../../fakes/live-voice/tone-speech.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { callsOn, connection } from '../log/calls.test-support.ts';
import { pageLeg } from './page-leg.ts';

const pieceBytes = 1920;

/** Mara and Ben's chat on a PC whose voices are stand-ins: realtime voices over sockets, and live ones past the runtime. */
export async function voicedCompany(mind: Partial<Mind> = {}) {
  const live = await LiveVoice.start(mind);
  const service = await LiveService.start();
  onTestFinished(() => {
    live.close();
    service.close();
  });
  const { baseUrl } = service;
  const company = await testCompany({}, { TAMSEL_CHAT_GPT: baseUrl, TAMSEL_OPEN_AI_API: baseUrl });
  const { services, mara, ben } = company;
  const calling = callsOn(services);
  const { calls } = services;
  services.settings.update({ voice: { realtime: 'auto' }, routing: { allowPaidFallback: true } });
  const chatId = company.chat([mara, ben]);
  const controls: VoiceControl[] = [];
  services.bus.on('calls.voiceControl', ({ event }) => controls.push(event));

  async function addKey(provider: 'openai' | 'google', url: string) {
    const added = await services.accounts.add({ provider, baseUrl: `${url}/v1`, apiKey: 'made-up-key' });
    services.accounts.save({ ...added, provider, state: 'ok' });
  }

  return {
    ...company,
    ...calling,
    live,
    service,
    chatId,
    controls,
    /** The realtime voice of this provider can run. */
    socketVoice: (provider: 'openai' | 'google') => addKey(provider, live.baseUrl),
    /** The live voice can run on a ChatGPT plan, or on an API key. */
    async lineVoice(door: 'plan' | 'key') {
      if (door === 'key') return addKey('openai', baseUrl);
      const home = tempFolder();
      writeFileSync(join(home, 'auth.json'), '{"tokens":{"access_token":"made-up","account_id":"nobody"}}');
      services.accounts.save(anAccount({ id: 'plan', provider: 'codex', auth: 'cli', home, planVoice: true }));
    },
    lines: () =>
      services.chats
        .messages(chatId)
        .filter(({ kind, meta }) => kind === 'text' || !meta.call)
        .map(({ body, meta }) => meta.status?.text ?? body),
    record: (callId: string) => calls.log.row(chatId, callId).record,
    /** A device that speaks with a realtime voice through the runtime. */
    async talk(key: string, options: { callId?: string; move?: boolean } = {}) {
      const link = connection();
      const opened = await calls.sessions.open(chatId, calling.seat(key), link.signal, options);
      const { sessionId } = opened;
      const heard: Buffer[] = [];
      const told: string[] = [];
      const device = {
        ...opened,
        link,
        told,
        closed: undefined as string | undefined,
        heard: () => hearTones(Buffer.concat(heard), 24_000),
        say(text: string) {
          const sound = Buffer.concat([speakTones(text, 24_000), new Uint8Array(48 * 1000)]);
          for (let at = 0; at < sound.length; at += pieceBytes)
            calls.sessions.send(sessionId, key, sound.subarray(at, at + pieceBytes).toString('base64'));
        },
      };
      void (async () => {
        for (let after = 0; device.closed === undefined; ) {
          // Without its link, an answer comes at once.
          await new Promise(setImmediate);
          const { events, next, closed } = await calls.sessions.pull(sessionId, key, after, link.signal);
          for (const event of events) {
            if (event.type === 'audio') heard.push(Buffer.from(event.data, 'base64'));
            else told.push(event.type);
          }
          after = next;
          device.closed = closed;
        }
      })();
      return device;
    },
    /** A device that hears its voice straight from the provider. */
    async dial(key: string, callId?: string, chat = chatId) {
      const link = connection();
      const seat = calling.seat(key);
      const id = calls.log.start(chat, seat, link.signal, callId, { move: callId !== undefined });
      const leg = pageLeg(services, id, seat);
      const offer = (ownOf?: string) => calls.voices.connect(id, leg, `offer of ${key}`, ownOf);
      return { callId: id, link, leg, offer };
    },
    /** The control line of the newest live voice stands. */
    lineStands: () => vi.waitFor(() => service.calls.at(-1)?.lines.size === 1 || Promise.reject(new Error('no line'))),
  };
}
