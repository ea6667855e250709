/** Providers take no dots in a tool's name. */
export function wireName(name: string): string {
  return name.replaceAll('.', '__');
}

/** The registry's name for a tool, however an engine or its model spelled it. */
export function toolNameOf(tools: { get(name: string): unknown }, spelled: string): string {
  const name = spelled.trim().replace(/^mcp__ostrel__/, '');
  return tools.get(name) ? name : name.replaceAll('__', '.');
}
