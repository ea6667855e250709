import { oneLine } from '../../../../common/text/cut-text.ts';
import type { Section } from './catalog-entries.ts';

const comment =
  '# The secrets of this route, like a skill index – never a value (values stay encrypted in the app; agents use secret://<id>). Edit a name (## heading), a description or the tags; id, kind, source and fields are set by the app.';
const detailLine = /^\s*-\s*(id|kind|tags|source|access|fields)\s*:(.*)$/i;

export function routeText(route: string, sections: readonly Section[]): string {
  const sorted = sections.toSorted((a, b) => a.name.localeCompare(b.name) || a.id.localeCompare(b.id));
  return ['---', `route: ${route}`, comment, '---', sorted.map(sectionText).join('\n\n')].join('\n').trimEnd();
}

function sectionText({ id, name, kind, tags, source, fields, purpose }: Section): string {
  const details = Object.entries({ id, kind, tags: tags.join('; '), source, fields: fields.join('; ') });
  const lines = details.flatMap(([key, value]) => (value ? `- ${key}: ${value}` : []));
  return [`## ${name}`, ...lines, ...(purpose ? ['', escapeHeadings(purpose)] : [])].join('\n');
}

function escapeHeadings(purpose: string): string {
  return purpose.replace(/(?<=^|\n)(?= *#{1,6}(?:\s|$))/g, ' ');
}

/** `hasLooseText`: somebody's words stand where the app's next write has no place for them. */
export function parseRouteText(text: string): { sections: Section[]; hasLooseText: boolean } {
  const [head = '', ...bodies] = `\n${text}`.split(/\n##(?=\s|$)/);
  const isOurs = (line: string) => line === comment || /^(?:---|route:\s*[\w-]*)?$/.test(line);
  const read = bodies.map(parseSection);
  return {
    sections: read.map(({ section }) => section),
    hasLooseText: !head.split('\n').every((line) => isOurs(line.trim())) || read.some(({ repeats }) => repeats),
  };
}

function parseSection(body: string): { section: Section; repeats: boolean } {
  const [heading = '', ...lines] = body.split('\n');
  const details = new Map<string, string>();
  let repeats = false;
  let at = 0;
  for (const line of lines) {
    const [, key, value = ''] = detailLine.exec(line) ?? [];
    if (!key && (line.trim() || details.size > 0)) break;
    if (key) {
      repeats ||= details.has(key.toLowerCase());
      details.set(key.toLowerCase(), oneLine(value));
    }
    at++;
  }
  const detail = (key: string) => details.get(key) ?? '';
  const list = (key: string) =>
    detail(key)
      .split(';')
      .flatMap((piece) => piece.trim() || []);
  const purpose = lines
    .slice(at)
    .map((line) => line.replace(/^ (?= *#{1,6}(?:\s|$))/, ''))
    .join('\n')
    .trim();
  const section = {
    id: detail('id'),
    name: oneLine(heading),
    purpose,
    kind: detail('kind'),
    tags: list('tags'),
    source: detail('source'),
    fields: list('fields'),
  };
  return { section, repeats };
}
