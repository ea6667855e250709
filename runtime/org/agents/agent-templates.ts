import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { AgentTemplate } from '../../../common/records/agent-template.ts';
import { generalModeKey, isModeKey } from '../../../common/records/mode.ts';
import { spaceKindOf } from '../../../common/records/space.ts';

const templateFile = /^\uFEFF?---\r?\n(.*?)\r?\n---[ \t]*(?:\r?\n(.*))?$/s;

/** The folder's templates in the order of their file names; a file that is no template is skipped. */
export function readTemplates(folder: string): AgentTemplate[] {
  return markdownFiles(folder).flatMap(
    (file) => parseAgentTemplate(basename(file, '.md'), readFileSync(join(folder, file), 'utf8')) ?? [],
  );
}

function markdownFiles(folder: string): string[] {
  return (attempt(() => readdirSync(folder)) ?? []).filter((file) => file.endsWith('.md')).sort();
}

export function parseAgentTemplate(key: string, text: string): AgentTemplate | undefined {
  const [, header = '', body = ''] = templateFile.exec(text) ?? [];
  const fields = readHeader(header);
  const field = (name: string) => unquote(fields.get(name) ?? '');
  const name = field('name');
  if (!isModeKey(key) || !name) return undefined;
  return dropUndefined<AgentTemplate>({
    key,
    name,
    role: field('role') || name,
    description: field('description'),
    mode: field('mode') || generalModeKey,
    skills: frontMatterList(fields.get('skills') ?? ''),
    instructions: body.trim(),
    spaceKind: spaceKindOf(field('spaceKind')),
    reportsTo: field('reportsTo') === 'human' ? 'human' : undefined,
  });
}

/** Flat "key: value" lines; the indented "- item" lines below a key join its value with commas. */
function readHeader(header: string): Map<string, string> {
  const fields = new Map<string, string>();
  let key: string | undefined;
  for (const line of header.split(/\r?\n/)) {
    if (line.trim().startsWith('#')) continue;
    const item = /^\s+-\s+(.+)$/.exec(line)?.[1];
    const colon = line.indexOf(':');
    if (item && key) {
      fields.set(key, [fields.get(key), item.trim()].filter(Boolean).join(','));
    } else if (colon > 0) {
      key = line.slice(0, colon).trim();
      fields.set(key, line.slice(colon + 1).trim());
    }
  }
  return fields;
}

function unquote(text: string): string {
  return text.trim().replace(/^(["'])(.*)\1$/s, '$2');
}

function frontMatterList(text: string): string[] {
  const inside = text.trim().replace(/^\[|\]$/g, '');
  return inside.split(',').map(unquote).filter(Boolean);
}
