export type TemplateValues = Record<string, string | undefined>;

const section = /\{\{([#^])([a-z_]+)\}\}(.*?)\{\{\/\2\}\}/gs;
const placeholder = /\{\{([a-z_]+)\}\}/g;
/** Stands where something was left out, so that a line with nothing else on it can go. */
const dropped = '\0';

/** Fills `{{name}}`; keeps `{{#name}}…{{/name}}` when the value is not blank, `{{^name}}…{{/name}}` when it is. */
export function renderTemplate(template: string, values: TemplateValues): string {
  const given = (name: string) => {
    const value = values[name];
    return typeof value === 'string' && value.trim() ? value : undefined;
  };
  const decideSections = (text: string): string =>
    text.replace(section, (_, sign: string, name: string, body: string) =>
      (sign === '#') === (given(name) !== undefined) ? decideSections(body) : dropped,
    );

  return decideSections(template)
    .replace(placeholder, (_, name: string) => given(name) ?? dropped)
    .split('\n')
    .flatMap((line) => {
      const kept = line.replaceAll(dropped, '').trimEnd();
      return kept === '' && line.includes(dropped) ? [] : kept;
    })
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
