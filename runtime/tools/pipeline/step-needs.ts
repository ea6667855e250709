import { fileURLToPath } from 'node:url';
import { attempt } from '../../../common/attempt.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../common/json.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { tryParseUrl, urlHost } from '../../../common/web-hosts.ts';
import { pathFrom } from '../../../machine/files/real-path.ts';
import { othersNeeds } from '../../security/gate/others-steps.ts';
import { addressNeeds } from '../../security/gate/owners-turn.ts';
import { permissionRules } from '../../security/gate/permission-rules.ts';
import { namesPaymentData } from '../../security/secrets/tools/payment-data.ts';
import type { Services } from '../../services.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { baseFolder } from '../files/workspace-paths.ts';
import type { ToolContext } from '../tool-context.ts';
import type { Need, ToolDefinition, ToolNeeds } from '../tool-definition.ts';
import type { ToolEffect } from '../tool-effect.ts';
import { verdictFor } from './pass-gate.ts';

/** Everything the gate is asked for one step, in order. */
export function stepNeeds(tool: ToolDefinition, args: JsonObject, effect: ToolEffect, context: ToolContext): Need[] {
  const { needs } = tool;
  const texts = textsIn(args);
  const mayFill = needs.secrets || (needs.gate !== undefined && permissionRules[needs.gate].outside);
  const handles = mayFill ? texts.flatMap(secretHandleIds) : [];
  const money: Need[] = namesPaymentData(context.services, handles) ? [{ capability: 'money' }] : [];
  const accounts: Need[] =
    handles.length > 0 ? [{ capability: 'accounts', about: secretsUsed(context.services, handles) }] : [];
  const asked = [...declaredNeeds(needs, args, effect, context), ...(needs.more?.(args, context) ?? [])];
  const declared = openFiles(needs, args, asked, context) ?? asked;
  return [
    ...money,
    ...othersNeeds(tool, { args, effect, declared }, context),
    ...declared,
    ...addressNeeds(declared, context),
    ...texts.flatMap(fileAddressPaths).map((path): Need => ({ capability: 'read', path })),
    ...accounts,
  ];
}

/** What the tools for files may do unasked asks no more when something else does it. */
function openFiles({ gate, asFiles }: ToolNeeds, args: JsonObject, asked: readonly Need[], context: ToolContext) {
  const isOpen = (need: Need) => verdictFor(context, need) === 'open';
  const isOwn = !context.deviceId && !colleagueView(context.services, context.runId);
  if (!gate || !asFiles || !isOwn || isOpen({ capability: gate }) || asked.some(({ eachTime }) => eachTime))
    return undefined;
  const files = asFiles(args, context);
  return files?.every(isOpen) ? [...files, ...asked.filter(({ capability }) => capability !== gate)] : undefined;
}

function secretsUsed({ secrets }: Services, handles: readonly string[]): string {
  const names = [...new Set(handles)].map((id) => secrets.nameOf(id) ?? id);
  return brief(`It uses from Secrets: ${names.map((name) => `"${name}"`).join(', ')}.`, 500);
}

function declaredNeeds(needs: ToolNeeds, args: JsonObject, { phoneApp }: ToolEffect, context: ToolContext): Need[] {
  const { gate, files = [], folders, access = gate === 'write' ? 'write' : 'read', ofApp } = needs;
  const kind = { ...(folders && { isFolder: true }), ...(folders === 'deep' && { isDeep: true as const }) };
  // The gate itself takes a relative path from the workspace.
  const startsElsewhere = context.split?.worktree && !ofApp;
  const named = files.flatMap((name) => textsIn(args[name]));
  // A tool for folders looks into the one where the work starts when none is named.
  const paths = (folders && named.length === 0 ? [baseFolder(context)] : named)
    .map((path) => (startsElsewhere ? pathFrom(baseFolder(context), path) : path))
    .map((path): Need => ({ capability: access, path, ...kind }));
  if (!gate || (gate === access && paths.length > 0)) return paths;
  if (gate === 'web') return [webNeed(needs, trimmed(args.url), args.headers), ...paths];
  const apps = needs.apps?.(args, context) ?? [];
  if (apps.length > 0) return [...apps.map((one): Need => ({ capability: gate, ...one })), ...paths];
  return [{ capability: gate, ...(needs.lists && { lists: true }), matter: phoneApp }, ...paths];
}

function webNeed({ web }: ToolNeeds, given: string, headers: unknown): Need {
  if (web === 'search' || web === 'tab') return { capability: 'web', web };
  const inTab = !given || given === 'about:blank' || given.startsWith('secret:');
  if (web && inTab) return { capability: 'web', web: 'tab' };
  // Behind a blank stands what goes along.
  const url = given.replace(/[\t\r\n]/g, '').replaceAll(' ', '%20');
  const beside = isPlainObject(headers) ? Object.entries(headers).map((header) => header.join(': ')) : textsIn(headers);
  return { capability: 'web', site: urlHost(url) || undefined, address: [url, ...beside].join(' ') || undefined };
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return Array.isArray(value) || isPlainObject(value) ? Object.values(value).flatMap(textsIn) : [];
}

/** The text may be one address, spelled in any way a browser reads, or hold some among its words. */
function fileAddressPaths(text: string): string[] {
  if (!text.includes(':')) return [];
  const isAddress = /^[\0- ]*file:\S/i.test(text.replace(/[\t\r\n]/g, ''));
  const addresses = [...(isAddress ? [text] : []), ...(text.match(/\bfile:[/\\][^\s"'<>)]*/gi) ?? [])];
  return addresses.flatMap((address) => {
    const url = tryParseUrl(address);
    return url ? (attempt(() => fileURLToPath(url)) ?? `//${url.host}${url.pathname}`) : [];
  });
}
