import { throwBadRequest } from '../../../../common/errors.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { readYaml } from './read-yaml.ts';
import type { YamlValue } from './yaml-scalars.ts';

export interface PatternSummary {
  name: string;
  description: string;
  version: string;
  tags: string[];
  optional: boolean;
  roles: number;
}

const limits = { text: 200_000, name: 80, description: 500, version: 32, tags: 12, tag: 40, roles: 30 };

/** A pattern is Markdown: front matter with a name, then one "##" section per role. */
export function checkPattern(text: string): PatternSummary {
  if (text.length > limits.text) throwBadRequest('This pattern is too large.');
  const { header, body } = splitFrontMatter(text);
  const data = readYaml(header);
  const field = (key: string) => textsOf(data.get(key)).join(', ');
  if (!field('name')) throwBadRequest('A pattern starts with front matter that has a name.');
  const roles = body.filter((line) => /^##\s+\S/.test(line)).length;
  if (roles === 0) throwBadRequest('A pattern has at least one "## <agent>" section.');

  const tags = data.get('tags');
  return {
    name: firstChars(field('name'), limits.name),
    description: firstChars(field('description'), limits.description),
    version: firstChars(field('version'), limits.version) || '1',
    tags: textsOf(typeof tags === 'string' ? tags.split(',') : tags)
      .slice(0, limits.tags)
      .map((tag) => firstChars(tag, limits.tag)),
    optional: /^(true|yes|1)$/i.test(field('optional')),
    roles: Math.min(roles, limits.roles),
  };
}

function splitFrontMatter(text: string): { header: string[]; body: string[] } {
  const lines = text.replace(/^\uFEFF/, '').split(/\r?\n/);
  const isRule = (line = '') => /^---[ \t]*$/.test(line);
  const end = isRule(lines[0]) ? lines.findIndex((line, index) => index > 0 && isRule(line)) : -1;
  return end < 0 ? { header: [], body: lines } : { header: lines.slice(1, end), body: lines.slice(end + 1) };
}

function textsOf(value: YamlValue | undefined): string[] {
  return [value].flat().flatMap((item) => (typeof item === 'string' && item.trim()) || []);
}
