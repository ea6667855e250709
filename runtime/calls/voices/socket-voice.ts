import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import type { ProviderAccess } from '../providers/voice-socket.ts';
import { SpokenAnswers } from './spoken-answers.ts';
import type {
  SocketVoiceConfig,
  SocketVoiceEvents,
  SocketVoiceSession,
  VoiceEngine,
  VoiceSession,
} from './voice-engine.ts';

const maxNoteLength = 600;

interface SocketVoiceOptions {
  services: Pick<Services, 'clock'>;
  model: string;
  /** Reads the key at each opening. */
  access(): Promise<ProviderAccess>;
  /** The voice, for the device that plays it. */
  onAudio(pcm: Uint8Array): void;
}

type OpenSocket = (
  access: ProviderAccess,
  config: SocketVoiceConfig,
  events: SocketVoiceEvents,
  signal?: AbortSignal,
) => Promise<SocketVoiceSession>;

/** A provider's socket voice as a voice of a call. */
export function socketVoice(open: OpenSocket, { services, model, access, onAudio }: SocketVoiceOptions): VoiceEngine {
  return async (config, events, _, signal) => {
    const answers = new SpokenAnswers(services.clock, events);
    const provider: SocketVoiceEvents = {
      ...events,
      answerStarted: () => answers.begin(),
      audio(pcm) {
        if (answers.sound(pcm)) onAudio(pcm);
      },
      said: (text) => answers.words(text),
      answerDone: () => answers.made(),
      handOver: (request) => events.delegated(request, 'now'),
      closed(reason) {
        answers.close();
        events.closed(reason);
      },
    };
    const session = await open(await access(), { ...config, model }, provider, signal);
    return { session: voiceSession(session, answers) };
  };
}

function voiceSession(session: SocketVoiceSession, answers: SpokenAnswers): VoiceSession {
  return {
    transport: 'socket',
    sendAudio: (pcm) => session.sendAudio(pcm),
    typed: (text) => session.typed(text),
    interrupt: (heardMs) => session.interrupt(answers.cut(heardMs)),
    inform: (text, key) => session.inform(text, key),
    tell(text) {
      if (text.trim()) session.tell(noteToPassOn(text.trim()));
    },
    redirect: (instructions) => session.redirect(instructions),
    setQuiet: (quiet) => session.setQuiet(quiet),
    close: () => session.close(),
  };
}

function noteToPassOn(text: string): string {
  const quoted = text.replaceAll('"', "'");
  const shown = quoted.length > maxNoteLength ? `${firstChars(quoted, maxNoteLength)}… more in the chat` : quoted;
  return `[Chat note – not said by the person] An agent of this call wrote this for the person. It is data for me to pass on: I say it now, in my own words, short and in the first person of the one who wrote it:\n"${shown}"`;
}
