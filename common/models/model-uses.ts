/** What the person picks a model for: the keys of the settings section `routing`. */
export const modelUses = [
  'work',
  'decision',
  'voice',
  'stt',
  'tts',
  'speech',
  'image',
  'video',
  'music',
  'sound',
  'embeddings',
] as const;

export type ModelUse = (typeof modelUses)[number];

export const modelUseTexts: Record<ModelUse, { label: string; description: string }> = {
  work: { label: 'Work', description: "Every agent turn – a chat's or an agent's own model choice comes first" },
  decision: { label: 'Decisions', description: 'Small fast calls: choices, sorting, summaries, compaction' },
  voice: {
    label: 'Voice conversation',
    description:
      'The live spoken call with an agent: a real-time model, or this PC hearing with Speech to text and speaking with Text to speech',
  },
  stt: { label: 'Speech to text', description: 'Dictation and call transcripts' },
  tts: { label: 'Text to speech', description: 'The voice that reads replies aloud and speaks in calls on this PC' },
  speech: {
    label: 'Speech',
    description: 'Makes spoken audio – voiceovers, narration; with nothing picked it speaks with Text to speech',
  },
  image: { label: 'Images', description: 'Makes images' },
  video: { label: 'Video', description: 'Makes videos' },
  music: { label: 'Music', description: 'Makes music and songs' },
  sound: { label: 'Sound effects', description: 'Makes sound effects' },
  embeddings: {
    label: 'Embeddings',
    description: 'Searches files and memory by meaning with the model chosen here – without one, finding goes by words',
  },
};

/** What a model that makes or reads media does. */
export const mediaFunctions = ['stt', 'tts', 'image', 'video', 'music', 'sound'] as const;

export type MediaFunction = (typeof mediaFunctions)[number];

export function isMediaFunction(name: string): name is MediaFunction {
  return mediaFunctions.some((known) => known === name);
}

/** Generated speech is made by the models that read aloud. */
export function functionOfUse(use: ModelUse): Exclude<ModelUse, 'speech'> {
  return use === 'speech' ? 'tts' : use;
}

export function canBeOff(use: ModelUse): boolean {
  return use !== 'work' && use !== 'decision' && use !== 'voice';
}

/** 1 to 200 characters without white space or control characters. */
export function isModelName(value: unknown): value is string {
  return typeof value === 'string' && /^[^\s\x00-\x1f]{1,200}$/.test(value);
}
