import { asObject } from '../../../common/json.ts';
import { voiceFor } from '../../../common/models/realtime-voices.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { VoiceConfig } from '../voices/voice-engine.ts';
import { type VoiceFunction, voiceFunctions } from './hand-over.ts';

const maxVocabularyLength = 1000;

export function geminiSetup(model: string, { instructions, voice, vocabulary }: VoiceConfig): object {
  const spelling = vocabulary
    ? `\n\nNames and terms the person uses (I spell them like this): ${firstChars(vocabulary, maxVocabularyLength)}`
    : '';
  return {
    setup: {
      model: model.startsWith('models/') ? model : `models/${model}`,
      generationConfig: {
        responseModalities: ['AUDIO'],
        speechConfig: { voiceConfig: { prebuiltVoiceConfig: { voiceName: voiceFor('google', voice, [], 'Kore') } } },
      },
      systemInstruction: { parts: [{ text: instructions + spelling }] },
      tools: [{ functionDeclarations: voiceFunctions.map(geminiTool) }],
      inputAudioTranscription: {},
      outputAudioTranscription: {},
    },
  };
}

/** Every parameter is a text there. */
function geminiTool({ name, description, parameters }: VoiceFunction): object {
  const { properties, required } = asObject(parameters);
  const given = Object.entries(asObject(properties)).map(([key, value]) => {
    const { description: about, enum: choices } = asObject(value);
    return [key, { type: 'STRING', description: about, ...(choices !== undefined && { enum: choices }) }];
  });
  return {
    name,
    description,
    parameters: {
      type: 'OBJECT',
      properties: Object.fromEntries(given),
      ...(Array.isArray(required) && required.length > 0 && { required }),
    },
  };
}
