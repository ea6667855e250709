/** The roles of a shipped team pattern, as a manager would read them. */
export function patternRoles(text: string) {
  const role = /^## (.+)\n\n- Template: `(.+)`\n- Mode: `(.+)`\n- Reports to: (.+)$/gm;
  return [...text.matchAll(role)].map(([, name = '', template = '', mode = '', reportsTo = '']) => ({
    name,
    template,
    mode,
    reportsTo,
  }));
}
