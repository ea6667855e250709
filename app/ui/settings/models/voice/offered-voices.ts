interface Voice {
  name: string;
  /** Such as "de-AT"; some phones write "de_AT". */
  lang: string;
}

interface OfferedVoices {
  offered: string[];
  /** The chosen voice is not on this device. */
  missing: boolean;
  /** It is, but speaks another language. */
  otherLanguage: boolean;
}

export function voicesForLanguage(voices: readonly Voice[], language: string, chosen: string): OfferedVoices {
  const base = language.split('-')[0]?.toLowerCase() ?? '';
  const fitting = voices.filter(({ lang }) => lang.toLowerCase().startsWith(base));
  const offered = [...new Set((fitting.length > 0 ? fitting : voices).map(({ name }) => name))];
  const isHere = voices.some(({ name }) => name === chosen);
  return {
    offered,
    missing: chosen !== '' && voices.length > 0 && !isHere,
    otherLanguage: isHere && !offered.includes(chosen),
  };
}
