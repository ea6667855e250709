import { isAbsolute, sep } from 'node:path';
import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText, isPlainObject, trimmed } from '../../../../common/json.ts';
import type { GateCapability } from '../../../../common/security/security-settings.ts';
import { hostOfAddress } from '../../../net/sites.ts';
import type { GateRequest } from '../../../security/gate/gate-request.ts';
import { stepFingerprint } from '../../../security/step-fingerprint.ts';
import { givenText } from '../../../tools/given-text.ts';
import { callCommand, callPaths } from './tool-calls.ts';

type Step = Omit<GateRequest, 'agentId' | 'runId' | 'path'> & { paths?: string[] };

const capabilities = new Map<unknown, GateCapability>([
  ['execute', 'commands'],
  ['edit', 'write'],
  ['delete', 'write'],
  ['move', 'write'],
  ['read', 'read'],
  ['search', 'read'],
  ['fetch', 'web'],
  // Another mode is one in which the agent asks less.
  ['switch_mode', 'commands'],
]);

/** What the gate is asked about a call of the agent's own tools; nothing for one that touches nothing. */
export function acpGateRequest(call: JsonObject, cwd: string): Step | undefined {
  const kind = asText(call.kind) || 'other';
  const title = trimmed(call.title);
  const command = [callCommand(call) ?? []].flat().join(' ');
  const isSearch = (tool: string) => kind === 'search' && asText(call.toolCallId).startsWith(tool);
  const searchesWeb = isSearch('google_web_search');
  const capability = command ? 'commands' : searchesWeb ? 'web' : capabilities.get(kind);
  if (!capability) return undefined;

  const isAboutFiles = capability === 'read' || capability === 'write';
  const paths = isAboutFiles ? callPaths(call).map((path) => (isAbsolute(path) ? path : cwd + sep + path)) : [];
  const url = asText(asObject(call.rawInput).url) || /^Fetching content from: (\S+)$/.exec(title)?.[1];
  // Without an input, only title and content tell one step from another.
  const input = isPlainObject(call.rawInput) ? call.rawInput : { title, content: call.content ?? [] };
  return dropUndefined({
    capability,
    paths,
    summary: command ? `Run: ${command}` : title || `${kind} ${paths.join(', ')}`.trim(),
    given: command || (capability === 'read' ? undefined : givenText(input)),
    site: kind === 'fetch' && url ? hostOfAddress(url) : undefined,
    address: kind === 'fetch' ? url || title || 'not known' : undefined,
    series: !command && ['read', 'search', 'edit', 'fetch'].includes(kind),
    web: searchesWeb ? 'search' : undefined,
    isDeep: capability === 'read' && isSearch('') && !isSearch('list_directory') ? true : undefined,
    fingerprint: stepFingerprint(`acp:${kind}`, { ...input, paths }),
  });
}
