import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asObjects, asText, isGiven, trimmed } from '../../../../common/json.ts';
import { hubServer } from '../launch/acp-agents.ts';

// Readers of a tool call, as an agent describes it in an update or in a request for permission.

const ownKinds = ['execute', 'edit', 'delete', 'move', 'switch_mode'];
const tool = String.raw`([\w-]{1,64})`;
const spellings = new RegExp(
  String.raw`^(?:(?:mcp__${hubServer}__|${hubServer}(?:__|/|:))${tool}|${tool} \(${hubServer} MCP Server\))$`,
);
const qualified = new RegExp(`^mcp_${hubServer}_${tool}$`);
/** Gemini CLI begins a call's id with the name of its tool; what follows is the model's. */
const geminiId = new RegExp(`^mcp_${hubServer}_${tool}__mcp_${hubServer}_`);
const attachedFile = /^Allow access to absolute path: (.+)$/s;

/** A title is worded by the model, so a call that names files or may change something never passes for the runtime's. */
function mayBeHubCall(call: JsonObject): boolean {
  return !ownKinds.includes(asText(call.kind)) && asObjects(call.locations).length === 0;
}

/** The runtime's name for the tool, when the call goes to the runtime's MCP server. */
export function hubToolName(call: JsonObject): string | undefined {
  if (!mayBeHubCall(call)) return undefined;
  const { name, title, toolCallId } = call;
  const meta = asObject(call._meta);
  const gemini = asObject(asObject(meta['gemini-cli']).mcp);
  const usesTool = asObject(meta['x.ai/tool']).name === 'use_tool';
  const candidates = [asObject(meta.claudeCode).toolName, usesTool && asObject(call.rawInput).tool_name, title];
  const spelled = candidates.map((candidate) => spellings.exec(trimmed(candidate))).find(Boolean);
  const found =
    (gemini.server_name === hubServer && asText(gemini.tool_name)) ||
    geminiId.exec(asText(toolCallId))?.[1] ||
    (title === `Run ${name}` && qualified.exec(asText(name))?.[1]) ||
    (spelled?.[1] ?? spelled?.[2]);
  return found?.replaceAll('__', '.');
}

/** Older versions of Gemini CLI name the server only among the choices of their question. */
export function askedHubToolName(call: JsonObject, options: JsonObject[]): string | undefined {
  const named = hubToolName(call);
  const isOurs = ({ optionId, name }: JsonObject) =>
    optionId === 'proceed_always_server' && name === `Always Allow ${hubServer}`;
  if (named || !mayBeHubCall(call) || !options.some(isOurs)) return named;
  return /^(.+?)-\d+/.exec(asText(call.toolCallId))?.[1]?.replaceAll('__', '.') ?? hubServer;
}

export function callPaths({ locations, rawInput, title }: JsonObject): string[] {
  const { path, file_path, abs_path } = asObject(rawInput);
  const named = [...asObjects(locations).map((location) => location.path), path, file_path, abs_path];
  const paths = [...new Set(named.map(asText).filter(Boolean))];
  return paths.length > 0 ? paths : (attachedFile.exec(asText(title))?.slice(1) ?? []);
}

/** Gemini CLI sends no input with a call: its command is the title. */
export function callCommand({ kind, rawInput, title }: JsonObject): string | string[] | undefined {
  if (isGiven(kind) && kind !== 'execute') return undefined;
  const { command } = asObject(rawInput);
  if (Array.isArray(command)) return command.map(String);
  return asText(command) || (kind === 'execute' && asText(title)) || undefined;
}
