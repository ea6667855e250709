/** What several people and agents point on: "side:<tab>", "agent:<id>/<tab>", "chat:<id>/<tab>" or "screen:local". */
export interface Surface {
  kind: 'side' | 'chat' | 'agent' | 'screen';
  id: string;
  tab?: string;
}

export function surfaceName(kind: Surface['kind'], id: string, tab?: string): string {
  return tab ? `${kind}:${id}/${tab}` : `${kind}:${id}`;
}

export function parseSurface(text: string): Surface | undefined {
  const [, kind, id, tab] = /^(side|chat|agent|screen):([^/]+)(?:\/(.+))?$/.exec(text) ?? [];
  if (!kind || !id) return undefined;
  return { kind: kind as Surface['kind'], id, ...(tab && { tab }) };
}
