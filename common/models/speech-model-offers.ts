import type { LocalSpeechModel } from './local-speech-models.ts';
import { speechModels, speechModelTiers } from './local-speech-models.ts';
import type { MemoryFit } from './memory-fit.ts';
import { ramFit } from './memory-fit.ts';
import { downloadMb } from './model-download.ts';

export interface Hardware {
  totalRamMb: number;
  freeRamMb: number;
  cpuCores: number;
}

export interface SpeechModelOffer extends LocalSpeechModel {
  downloadMb: number;
  fit: MemoryFit;
  recommended: boolean;
  installed: boolean;
}

/** The local speech models as they suit this PC, with at most one recommended for each purpose: one that knows the language. */
export function speechModelOffers(
  hardware: Hardware,
  languageCode: string,
  isInstalled: (model: LocalSpeechModel) => boolean,
): SpeechModelOffer[] {
  const language = /^[a-z]{2,3}/.exec(languageCode.trim().toLowerCase())?.[0] ?? 'en';
  const offers = speechModels.map((model) => ({
    ...model,
    downloadMb: downloadMb(model),
    fit: fitOf(model, hardware),
    recommended: false,
    installed: isInstalled(model),
  }));
  for (const purpose of ['stt', 'tts']) {
    const pick = recommend(
      offers.filter((offer) => offer.purpose === purpose),
      language,
    );
    if (pick) pick.recommended = true;
  }
  return offers;
}

function fitOf({ ramMb, tier }: LocalSpeechModel, { totalRamMb, freeRamMb, cpuCores }: Hardware): MemoryFit {
  const isRoomy = totalRamMb >= 16_384 || (totalRamMb >= 8192 && freeRamMb >= 3072);
  const fit = ramFit(ramMb, totalRamMb);
  return fit === 'good' && tier !== 'tiny' && !(isRoomy && cpuCores >= 4) ? 'tight' : fit;
}

function recommend(offers: SpeechModelOffer[], language: string): SpeechModelOffer | undefined {
  const prefers = ({ prefer = [] }: SpeechModelOffer) => Number(prefer.includes(language));
  const moreLanguages = (a: SpeechModelOffer, b: SpeechModelOffer) => b.languages.length - a.languages.length;
  const good = offers
    .filter(({ fit }) => fit === 'good')
    .sort(
      (a, b) =>
        prefers(b) - prefers(a) ||
        speechModelTiers.indexOf(b.tier) - speechModelTiers.indexOf(a.tier) ||
        moreLanguages(a, b),
    );
  const tight = offers.filter(({ fit }) => fit === 'tight').sort((a, b) => a.ramMb - b.ramMb || moreLanguages(a, b));
  // One that does not know the language would write down, or say, something else.
  return [...good, ...tight].find(({ languages }) => languages.includes(language));
}
