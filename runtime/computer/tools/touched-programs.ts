import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { ToolDefinition } from '../../tools/tool-definition.ts';
import type { ToolEffect } from '../../tools/tool-effect.ts';
import { noteAsked } from './asked-windows.ts';
import { knownWindow, listWindows, windowName, windowsOnScreen } from './known-windows.ts';
import type { ScreenTool } from './screen-tool.ts';

/** The programs in whose windows a step works, as they are now. */
export async function programsOf(tool: ScreenTool, args: JsonObject, context: ToolContext): Promise<string[]> {
  await listWindows(context);
  return [...new Set(tool.needs.apps?.(args, context).map(({ app }) => app))].sort();
}

/** Those windows, for the person who is asked. */
export function touchedWindowsText(tool: ScreenTool, args: JsonObject, { services, ...context }: ToolContext): string {
  const touched = tool.showsAll(args)
    ? windowsOnScreen(services)
    : tool.windows(args, { services, ...context }).flatMap((hwnd) => knownWindow(services, hwnd) ?? []);
  return touched.length > 0 ? `In: ${[...new Set(touched.map(windowName))].join(', ')}` : '';
}

/** For another PC of the person, whose agent would take this step here. */
export async function touchedPrograms(name: string, args: JsonObject, context: ToolContext) {
  const tool = context.services.tools.get(name);
  if (!tool || !isScreenTool(tool)) return { apps: [], given: '' };
  const apps = await programsOf(tool, args, context);
  return { apps, given: context.services.secrets.redact(touchedWindowsText(tool, args, context)) };
}

/** The same of a step on another PC. One that doesn't tell is asked about each time. */
export async function lookThere(
  name: string,
  args: JsonObject,
  context: ToolContext,
): Promise<Pick<ToolEffect, 'given' | 'names'>> {
  const { services, agent, runId, mode, deviceId = '', signal } = context;
  const request = { name, args, agentId: agent.id, agentName: agent.name, runId, mode };
  const found = await services.devices.call(deviceId, 'computer.programs', request, { signal }).catch(() => undefined);
  if (!found) return {};
  const { apps: told, given } = asObject(found);
  const apps = [told].flat().map(asText).filter(Boolean);
  noteAsked(context, { apps });
  return { given: asText(given), names: { apps } };
}

function isScreenTool(tool: ToolDefinition): tool is ScreenTool {
  return 'windows' in tool;
}
