// A function is what a model does instead of general work: a media function, decisions or embeddings.
import { modelKey } from '../../../../common/models/model-family.ts';
import {
  functionOfUse,
  isMediaFunction,
  type MediaFunction,
  type ModelUse,
  mediaFunctions,
} from '../../../../common/models/model-uses.ts';
import { neverStrength, workCategories } from '../../../../common/models/work-categories.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { mediaModel } from './media-models.ts';

type Strengths = CatalogModel['strengths'];

const decisionName =
  /^(?:nimble|tev1|jev|pplx-decider|strands-decider|clef|laya|kev|d1|elephant|mammoth|julia|lev|openjev)(?:$|[:_.-])/;
const embeddingName = /embed|rerank|^(?:bge|e5|gte)-/;
const mediaNames: Record<MediaFunction, RegExp> = {
  stt: /whisper|transcri|^scribe[-_]/,
  tts: /(?:^|[-_.])tts(?:$|[-_.])|speech|^orpheus[-_]|^eleven_(?!.*(?:text_to_sound|sts|ttv))/,
  image: /gpt-image|dall-e|imagen|flux|stable-diffusion|sdxl|nano-banana|z-image|(?:^|[-_.])image(?:$|[-_.])/,
  video: /sora|(?:^|[-_.])veo|kling|runway|gemini-omni|grok-imagine-video|seedance|hailuo|pixverse/,
  music: /lyria|music|stable-audio/,
  sound: /sound[-_]effect|sound-generation|text[-_]to[-_]sound|(?:^|[-_.])sfx(?:$|[-_.])|stable-audio|mmaudio/,
};

function isDecisionModel(model: string): boolean {
  return decisionName.test(modelKey(model));
}

export function isDecisionEntry({ provider, model }: Pick<CatalogModel, 'provider' | 'model'>): boolean {
  return provider === 'decision-api' || isDecisionModel(model);
}

/** `uses`: what the person's own connection says of the model. `strengths`: what the priors do. */
export function modelFunctions(provider: string, model: string, strengths: Strengths, uses: ModelUse[] = []): string[] {
  if (provider === 'decision-api') return ['decision'];
  if (uses.includes('work') || uses.includes('decision')) return [];
  return [...new Set([...uses.map(functionOfUse), ...detectedFunctions(provider, model, strengths)])];
}

function detectedFunctions(provider: string, model: string, strengths: Strengths): string[] {
  const media = mediaModel(provider, model);
  if (media) return [media.function];
  const key = modelKey(model);
  const positive = Object.keys(strengths).filter((name) => (strengths[name] ?? 0) > 0);
  const isSpecial = (name: string) => isMediaFunction(name) || name === 'decision' || name === 'embeddings';
  const known = positive.every(isSpecial) ? positive : [];
  const byName = mediaFunctions.filter((name) => strengths[name] === undefined && mediaNames[name].test(key));
  return [
    ...known,
    ...(decisionName.test(key) ? ['decision'] : []),
    ...(embeddingName.test(key) ? ['embeddings'] : []),
    ...(known.some(isMediaFunction) ? [] : byName),
  ];
}

/** A model with a function, or one that cannot chat, does no work for which it has no strength; a media model none. */
export function functionStrengths(strengths: Strengths, functions: readonly string[]): Strengths {
  if (functions.length === 0 && (strengths.chat ?? 0) > neverStrength) return strengths;
  const isMedia = functions.some(isMediaFunction);
  const adjusted = { ...strengths };
  for (const name of [...workCategories, ...Object.keys(strengths)]) {
    if (!functions.includes(name) && (isMedia || strengths[name] === undefined)) adjusted[name] = -1;
  }
  return adjusted;
}
