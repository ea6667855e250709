import { clamp } from '../../../common/clamp.ts';
import { voiceFor } from '../../../common/models/realtime-voices.ts';
import type { VoiceConfig } from '../voices/voice-engine.ts';
import { quietText, voiceFunctions } from './hand-over.ts';

const format = { type: 'audio/pcm', rate: 24_000 };

export function gptSetup(model: string, { instructions, voice, speed, vocabulary }: VoiceConfig): object {
  return {
    type: 'session.update',
    session: {
      type: 'realtime',
      model,
      instructions,
      output_modalities: ['audio'],
      audio: {
        input: {
          format,
          transcription: {
            model: 'gpt-4o-mini-transcribe',
            ...(vocabulary && { prompt: vocabulary }),
          },
          turn_detection: turnDetection(false),
        },
        output: {
          format,
          voice: voiceFor('openai', voice, [], 'marin'),
          ...(speed !== undefined && { speed: clamp(speed, 0.25, 1.5) }),
        },
      },
      tools: voiceFunctions.map((tool) => ({ type: 'function', ...tool })),
      tool_choice: 'auto',
    },
  };
}

/** `turns`: whether the voice answers by itself has changed as well. */
export function gptRules(instructions: string, quiet: boolean, turns: boolean): object {
  return {
    type: 'session.update',
    session: {
      type: 'realtime',
      instructions: quiet ? `${instructions}\n\n${quietText}` : instructions,
      ...(turns && { audio: { input: { turn_detection: turnDetection(quiet) } } }),
    },
  };
}

function turnDetection(quiet: boolean): object {
  return { type: 'server_vad', create_response: !quiet, interrupt_response: true };
}
