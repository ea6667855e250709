export type TemplateValues = Record<string, string | undefined>;

const section = /\{\{([#^])([a-z_]+)\}\}(.*?)\{\{\/\2\}\}/gs;
const placeholder = /\{\{([a-z_]+)\}\}/g;
/** Stands where something was left out, so that a line with nothing else on it can go. */
const dropped = '\0';

/**
 * Fills `{{name}}`; keeps `{{#name}}…{{/name}}` when the value is not blank, `{{^name}}…{{/name}}` when it is. A name that is
 * not `ours` stays as it is written.
 */
export function renderTemplate(
  template: string,
  values: TemplateValues,
  isOurs: (name: string) => boolean = () => true,
): string {
  const filled = decideSections(template, values, isOurs).replace(placeholder, (written, name: string) =>
    isOurs(name) ? (given(values, name) ?? dropped) : written,
  );
  return closeGaps(filled, (line) => line.trimEnd()).trim();
}

/** Decides the sections that `values` names and leaves all else as written, for a text that is to be edited. */
export function renderSectionsOnly(template: string, values: TemplateValues): string {
  return closeGaps(decideSections(template, values, (name) => Object.hasOwn(values, name)));
}

export function namesIn(template: string): string[] {
  return [...template.matchAll(/\{\{[#^]?([a-z_]+)\}\}/g)].flatMap(([, name]) => name ?? []);
}

function given(values: TemplateValues, name: string): string | undefined {
  const value = values[name];
  return typeof value === 'string' && value.trim() ? value : undefined;
}

function decideSections(text: string, values: TemplateValues, decides: (name: string) => boolean): string {
  return text.replace(section, (_, sign: string, name: string, body: string) => {
    if (!decides(name)) return `{{${sign}${name}}}${decideSections(body, values, decides)}{{/${name}}}`;
    return (sign === '#') === (given(values, name) !== undefined) ? decideSections(body, values, decides) : dropped;
  });
}

function closeGaps(text: string, finishLine = (line: string) => line): string {
  return text
    .split('\n')
    .flatMap((line) => {
      const kept = line.replaceAll(dropped, '');
      return kept.trim() === '' && line.includes(dropped) ? [] : finishLine(kept);
    })
    .join('\n')
    .replace(/\n{3,}/g, '\n\n');
}
