const colours = ['#2f6fed', '#d9480f', '#2b8a3e', '#ae3ec9', '#c2255c', '#0b7285', '#e67700', '#5f3dc4'] as const;

/** The same on every device. */
export function agentPointerColour(agentId: string): string {
  let hash = 0;
  for (const character of agentId) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0;
  return colours[hash % colours.length] ?? colours[0];
}
