import { asObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { SocketVoiceConfig } from '../voices/voice-engine.ts';
import { voiceFunctions } from './hand-over.ts';

const maxVocabularyLength = 1000;

export function geminiSetup(config: SocketVoiceConfig): object {
  const { model, instructions, voice, history, vocabulary } = config;
  const spelling = vocabulary
    ? `\n\nNames and terms the person uses (I spell them like this): ${firstChars(vocabulary, maxVocabularyLength)}`
    : '';
  const functionDeclarations = voiceFunctions(config).map(geminiTool);
  return {
    setup: {
      model: model.startsWith('models/') ? model : `models/${model}`,
      generationConfig: {
        responseModalities: ['AUDIO'],
        speechConfig: { voiceConfig: { prebuiltVoiceConfig: { voiceName: voice || 'Kore' } } },
      },
      systemInstruction: { parts: [{ text: instructions + spelling }] },
      ...(history.length > 0 && { historyConfig: { initialHistoryInClientContent: true } }),
      ...(functionDeclarations.length > 0 && { tools: [{ functionDeclarations }] }),
      inputAudioTranscription: {},
      outputAudioTranscription: {},
    },
  };
}

/** Every parameter is a text there. */
function geminiTool({ name, description, parameters }: NonNullable<SocketVoiceConfig['tools']>[number]): object {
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
