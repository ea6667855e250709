export type VoiceProvider = 'openai' | 'google';

const table: [VoiceProvider, 'low' | 'high', string[]][] = [
  ['openai', 'low', ['cedar', 'ash', 'echo', 'ballad', 'verse']],
  ['openai', 'high', ['marin', 'coral', 'sage', 'shimmer', 'alloy']],
  ['google', 'low', ['Charon', 'Fenrir', 'Orus', 'Puck']],
  ['google', 'high', ['Kore', 'Aoede', 'Leda', 'Zephyr']],
];

/** An agent keeps its tone on another provider: it gets the voice at the same place among those of that tone. */
export function sameToneVoice(provider: VoiceProvider, name: string): string | undefined {
  for (const [, tone, ids] of table) {
    const place = ids.findIndex((id) => id.toLowerCase() === name.toLowerCase());
    if (place < 0) continue;
    const theirs = table.find((row) => row[0] === provider && row[1] === tone)?.[2] ?? [];
    return theirs[place % theirs.length];
  }
  return undefined;
}

/** `extra`: the provider's voices that the table does not hold. */
export function voiceFor(provider: VoiceProvider, name = '', extra: readonly string[], fallback: string): string {
  return extra.find((id) => id.toLowerCase() === name.toLowerCase()) ?? sameToneVoice(provider, name) ?? fallback;
}
