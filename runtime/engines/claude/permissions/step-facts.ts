import { isAbsolute, sep } from 'node:path';
import type { JsonObject } from '../../../../common/json.ts';
import { asText, trimmed } from '../../../../common/json.ts';
import { urlHost } from '../../../../common/web-hosts.ts';
import type { GateRequest } from '../../../security/gate/gate-request.ts';
import { replacingWish } from '../../../tools/files/lost-text.ts';
import { givenText } from '../../../tools/given-text.ts';
import type { ToolStart } from '../../contract/engine-event.ts';

interface ClaudeStep
  extends Pick<GateRequest, 'capability' | 'summary' | 'wish' | 'given' | 'web' | 'site' | 'address' | 'isDeep'> {
  paths: string[];
}

const fileTools = new Map<string, 'read' | 'write'>([
  ['Read', 'read'],
  ['Glob', 'read'],
  ['Grep', 'read'],
  ['Edit', 'write'],
  ['MultiEdit', 'write'],
  ['Write', 'write'],
  ['NotebookEdit', 'write'],
]);

/** The others show what is on this PC. */
export const shownByOwn = new Map<string, ToolStart['shows']>([
  ['WebSearch', 'outside'],
  ['WebFetch', 'outside'],
  ['Write', 'theirs'],
]);

/** What the gate is told of a call of Claude Code's own tool. A tool that is not known here counts as a command. */
export function claudeStepFacts(tool: string, input: JsonObject, blockedPath: string, place: WorkPlace): ClaudeStep {
  const url = asText(input.url);
  if (tool === 'WebSearch') {
    return { capability: 'web', paths: [], summary: `Search the web: ${asText(input.query)}`, web: 'search' };
  }
  if (tool === 'WebFetch') {
    const site = urlHost(url) || undefined;
    return { capability: 'web', paths: [], summary: `Open ${url || 'a page'}`, site, address: url || undefined };
  }
  const capability = fileTools.get(tool);
  if (!capability) {
    const command = asText(input.command);
    return {
      capability: 'commands',
      paths: [],
      summary: `Run: ${command || tool}`,
      given: command || givenText(input),
    };
  }

  // Claude Code trims a path: with a blank before it, an absolute one would pass for one in the working folder.
  const file = [input.file_path, input.notebook_path, input.path].map(trimmed).find(Boolean) ?? blockedPath;
  const pattern = asText(input.pattern);
  const target = absolute(file, place);
  // A pattern may begin with folders of its own, and so lead out of the one that is searched.
  const reached = tool === 'Glob' ? absolute(globRoot(pattern), { ...place, cwd: target }) : target;
  const paths = [...new Set([reached, blockedPath].filter(Boolean))];
  if (tool !== 'Glob' && tool !== 'Grep') {
    const summary = `${tool === 'Read' || tool === 'Write' ? tool : 'Edit'} ${file || 'a file'}`;
    if (capability !== 'write') return { capability, paths, summary };
    const wish = tool === 'Write' ? replacingWish(target) : undefined;
    return { capability, paths, summary, ...(wish && { wish }), given: changeText(input) };
  }
  return { capability, paths, isDeep: true, summary: `Search ${pattern || 'files'}${file && ` in ${file}`}` };
}

/** The summary names the file. */
function changeText({
  file_path: _,
  notebook_path: __,
  content,
  old_string,
  new_string,
  ...others
}: JsonObject): string {
  if (typeof content === 'string') return content;
  const change = new_string === undefined ? {} : { 'In place of': old_string ?? '', 'it writes': new_string };
  return givenText({ ...change, ...others });
}

export interface WorkPlace {
  cwd: string;
  home: string;
}

function globRoot(pattern: string): string {
  return pattern.replace(/[^\\/]*[*?[{].*$/s, '');
}

/** It leaves ".." in place: the gate follows that after the links. */
function absolute(path: string, { cwd, home }: WorkPlace): string {
  if (/^~([\\/]|$)/.test(path)) return home + path.slice(1);
  return isAbsolute(path) ? path : [cwd, path].filter(Boolean).join(sep);
}
