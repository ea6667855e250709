import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { eachField } from '../../../common/columns.ts';
import { asText } from '../../../common/json.ts';
import type { AgentTemplate } from '../../../common/records/agent-template.ts';
import { generalModeKey, isModeKey } from '../../../common/records/mode.ts';
import { spaceKindOf } from '../../../common/records/space.ts';
import { parseFrontMatter, stringList } from '../../../common/text/front-matter.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';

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
  const { data, body } = parseFrontMatter(text);
  const name = asText(data.name);
  if (!isModeKey(key) || !name) return undefined;
  return eachField<AgentTemplate>({
    key,
    name,
    role: asText(data.role) || name,
    description: asText(data.description),
    mode: asText(data.mode) || generalModeKey,
    skills: stringList(data.skills),
    instructions: body,
    spaceKind: spaceKindOf(data.spaceKind),
    reportsTo: data.reportsTo === 'human' ? 'human' : undefined,
  });
}
