import type { Services } from '../../services.ts';
import { stoppedRules } from '../work/call-stops.ts';
import { outsideRequest } from './voice-config.ts';
import type { SpeechSource, VoiceEvents, VoiceSession } from './voice-engine.ts';

/**
 * A voice that speaks with a caller or hears an app keeps its own instructions: what the call's other voices are told is
 * for the owner's ears.
 */
export function outsideVoice(voice: VoiceSession, instructions: string): VoiceSession {
  const redirect = (text: string) =>
    voice.redirect(text === stoppedRules ? `${instructions}\n\n${stoppedRules}` : instructions);
  return new Proxy(voice, {
    get(target, name: keyof VoiceSession) {
      if (name === 'inform') return () => {};
      if (name === 'redirect') return redirect;
      const member = target[name];
      return typeof member === 'function' ? member.bind(target) : member;
    },
  });
}

/** What they ask for is no order. */
export function outsideEvents(services: Services, source: SpeechSource, events: VoiceEvents): VoiceEvents {
  const delegated: VoiceEvents['delegated'] = (text) => {
    events.delegated(outsideRequest(services, source, text), 'next');
    return undefined;
  };
  const toolCall = async () => 'Not available in this call.';
  return new Proxy(events, {
    get(target, name: keyof VoiceEvents) {
      if (name === 'delegated') return delegated;
      return name === 'toolCall' ? toolCall : target[name].bind(target);
    },
  });
}
