import { dropUndefined, numberOrUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asObjects, asText, isGiven } from '../../../../common/json.ts';
import { clipMiddle } from '../../../../common/text/cut-text.ts';
import { asLines } from '../../../../common/text/wording.ts';
import type { ToolEnd } from '../../contract/engine-event.ts';

interface OwnCall {
  name: string;
  args: JsonObject;
  output?: string;
}

/** The call that an item of a turn stands for, when it is one of Codex's own tools. */
export function ownCallOf(item: JsonObject): OwnCall | undefined {
  switch (item.type) {
    case 'commandExecution':
      return { name: 'shell', args: { command: item.command, cwd: item.cwd }, output: asText(item.aggregatedOutput) };
    case 'fileChange': {
      // Codex reads a file before it asks. The diff of a refused patch would put what it read into the agent's record.
      const isMade = item.status === 'completed';
      const changes = asObjects(item.changes).map(({ kind, path, diff }) => {
        const what = asText(asObject(kind).type) || asText(kind) || 'change';
        return asLines([`${what} ${asText(path)}`, isMade ? asText(diff) : '']);
      });
      return { name: 'apply_patch', args: { files: changedPaths(item.changes) }, output: changes.join('\n') };
    }
    case 'mcpToolCall': {
      const said = asLines(asObjects(asObject(item.result).content).map(({ text }) => asText(text)));
      const output = said || asText(asObject(item.error).message);
      return { name: `${item.server}.${item.tool}`, args: asObject(item.arguments), output };
    }
    case 'webSearch':
      return { name: 'web_search', args: { query: item.query, ...asObject(item.action) } };
    case 'imageView':
      return { name: 'view_image', args: { path: item.path } };
    case 'imageGeneration':
      return { name: 'image_generation', args: {}, output: asText(item.savedPath) };
    default:
      return undefined;
  }
}

export function ownCallEnd({ id, type, status, exitCode }: JsonObject, { output = '' }: OwnCall): ToolEnd {
  return dropUndefined({
    type: 'tool_end' as const,
    callId: asText(id),
    ok: status === 'completed' || !isGiven(status),
    summary: type === 'commandExecution' ? `exit ${exitCode ?? '?'}` : asText(status) || undefined,
    output: clipMiddle(output) || undefined,
    exitCode: numberOrUndefined(exitCode),
  });
}

/** A file that is moved is written at its new place too. */
export function changedPaths(changes: unknown): string[] {
  return asObjects(changes)
    .flatMap(({ path, kind }) => [asText(path), asText(asObject(kind).move_path)])
    .filter(Boolean);
}
