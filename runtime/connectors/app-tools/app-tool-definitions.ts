import type { ConnectorTransport } from '../../../common/connectors/transports.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { isConnectorId } from '../../../common/records/connected-app.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../common/text/plain-text.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { ToolPass } from '../../security/gate/gate-request.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { Services } from '../../services.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { givenText } from '../../tools/given-text.ts';
import type { Need, ToolDefinition } from '../../tools/tool-definition.ts';
import type { Addressee } from '../../tools/tool-effect.ts';
import { usualPathArgs } from '../../tools/usual-path-args.ts';
import type { McpTool } from '../mcp/app-connection.ts';
import type { AppToolHost, ToolTraits } from './app-tool.ts';
import { AppTool, addresseesIn } from './app-tool.ts';
import { priceRefusal } from './call-failure.ts';
import { appInputSchema } from './input-schema.ts';
import { mailboxToolTraits } from './mailbox-tool.ts';
import { runOpenCall } from './run-open-call.ts';
import { runProtectedCall } from './run-protected-call.ts';
import { appToolNames } from './tool-names.ts';

const maxDescriptionChars = 400;
const address = /^(?:[^<>@]*<)?[^\s<>@]+@[^\s<>@]+>?$/;

/** What a tool is by the way its app is connected, beside what it says of itself. */
const traitsBy: Record<ConnectorTransport, (tool: AppTool, name: string) => ToolTraits> = {
  http: serverToolTraits,
  stdio: serverToolTraits,
  mail: mailboxToolTraits,
};

/** The agents' tools of a connected app. One whose name or schema cannot be used is left out. */
export function appToolDefinitions(
  connector: Connector,
  tools: readonly McpTool[],
  host: AppToolHost,
): ToolDefinition[] {
  if (!isConnectorId(connector.id)) return [];
  const letterWords = letterWordsOf(tools);
  const names = appToolNames(
    connector.id,
    tools.map(({ name }) => name),
  );
  return tools.flatMap((tool) => {
    const name = names.get(tool.name);
    // A repeated name stands for its first tool.
    names.delete(tool.name);
    return (name && appToolDefinition(new AppTool(connector, tool, host, letterWords), name)) || [];
  });
}

function appToolDefinition(tool: AppTool, name: string): ToolDefinition | undefined {
  const inputSchema = appInputSchema(tool.tool.inputSchema);
  if (!inputSchema) return undefined;
  const { isReadOnly, price, priceText, connector } = tool;
  const { does, shows, lettersWith, lookUp, refusedNow, needs, more, describe } = traitsBy[connector.transport](
    tool,
    name,
  );
  return {
    name,
    description: `${priceText ? `Costs ${priceText}. ` : ''}${descriptionOf(tool)}`,
    inputSchema,
    category: isReadOnly ? 'read' : 'write_system',
    does,
    shows,
    lettersWith,
    needs: {
      ...needs,
      gate: price === undefined ? undefined : 'money',
      secrets: true,
      series: isReadOnly || undefined,
      more: (_, { services }) => more(services),
    },
    reaches: 'nobody',
    describe: (args, context) => ({
      ...describe(args, context),
      summary: `${tool.app}: ${tool.title}${priceText ? ` (${priceText})` : ''}`,
      resource: `app://${connector.id}`,
      reversible: !tool.mayAct,
      external: tool.mayAct,
    }),
    refusedNow: refusedNow ?? (price === undefined ? undefined : ({ services }) => priceRefusal(tool, services)),
    suppressResultReplay: () => tool.isProtected(),
    lookUp,
    run: (args, context) => (tool.isProtected() ? runProtectedCall : runOpenCall)(tool, args, context),
  };
}

function descriptionOf({ app, tool }: AppTool): string {
  const title = plainSnippet(tool.title || tool.annotations?.title, 120);
  const description = plainSnippet(tool.description, maxDescriptionChars);
  const isRepeated = description.toLowerCase().startsWith(title.toLowerCase());
  const text = title && description && !isRepeated ? `${title}. ${description}` : description || title;
  return cutText(`${app}: ${text || plainSnippet(tool.name, 120)}`, maxDescriptionChars);
}

function serverToolTraits(tool: AppTool): ToolTraits {
  const { isReadOnly, price, priceText, app, title } = tool;
  const staysInside = tool.tool.annotations?.openWorldHint === false;
  return {
    // One that says nothing of itself sends, and may be a mailbox, too.
    does: isReadOnly ? 'reads' : 'sends',
    shows: staysInside ? 'inside' : 'anything',
    lettersWith: undefined,
    needs: { files: usualPathArgs, access: isReadOnly ? 'read' : 'write', ofApp: true },
    more: (services) => {
      if (isReadOnly) return [readingNeed(tool, services)];
      // Beside a look, only what stays inside the app is sure to cost nothing.
      if (staysInside || price !== undefined) return [{ capability: 'message' }];
      return [{ capability: 'message' }, { capability: 'money', unsure: true, tool: passOf(tool, services) }];
    },
    describe: (args) => ({
      wish: `use "${title}" of ${app}${priceText ? ` for ${priceText}` : ''}`,
      given: givenText(args),
      ...(!isReadOnly && { writesTo: addresseesOf(tool, args) }),
    }),
    refusedNow: undefined,
    lookUp: undefined,
  };
}

/** A question tells the app something too, and a program on this PC may pass it on. */
function readingNeed({ connector, app }: AppTool, { apps }: Services): Need {
  const to =
    connector.transport === 'http'
      ? { site: urlHost(connector.url) }
      : { connector: apps.consent.passTo(connector, app) };
  return { capability: 'web', ...to, ofOwner: true };
}

function passOf({ connector, tool, app, title }: AppTool, { apps }: Services): ToolPass {
  const { id, key } = apps.consent.passTo(connector, app);
  return { id, key, offered: stepFingerprint(tool.name, tool), name: `"${title}" of ${app}` };
}

const heads = ['to', 'cc', 'bcc'];
const maxIdChars = 300;

/** What a letter needs beside its addresses, and no look does. Of all tools, only one that writes letters takes a "cc". */
function letterWordsOf(tools: readonly McpTool[]): Set<string> {
  const fieldsOf = ({ inputSchema }: McpTool) => Object.keys(asObject(inputSchema.properties));
  const looks = new Set(tools.filter(({ annotations }) => annotations?.readOnlyHint).flatMap(fieldsOf));
  const letters = tools.filter((tool) => fieldsOf(tool).some((name) => name === 'cc' || name === 'bcc'));
  const needed = letters.flatMap(({ inputSchema }) => [inputSchema.required ?? []].flat().map(asText));
  return new Set(needed.filter((name) => !looks.has(name) && !heads.includes(name)));
}

/**
 * A reply may name no more than the thread or the letter that it answers: that stands for those who get it, beside whoever gets a
 * copy. Any other address may be the account's own.
 */
function addresseesOf({ app, title, letterWords }: AppTool, args: JsonObject): Addressee[] {
  const named = addresseesIn(args, isAddresses);
  if (!Object.keys(args).some((name) => letterWords.has(name))) return named;
  // However they are written, the app finds them there.
  named.push(...addresseesIn(heads.map((name) => args[name])));
  if (addresseesIn(args.to).length > 0) return named;
  const about = Object.entries(args).flatMap(([name, value]) =>
    letterWords.has(name) || heads.includes(name) ? [] : idsIn(value),
  );
  const answered = about.filter((text) => !isAddresses(text));
  if (answered.length === 0 && named.length > 0) return named;
  return [...named, { address: `the people of "${answered.join(', ') || title}" in ${app}` }];
}

/** Texts and numbers. A list of objects, such as files, says nothing of who gets the letter. */
function idsIn(value: unknown): string[] {
  if (typeof value === 'string' || typeof value === 'number') return [firstChars(String(value), maxIdChars)];
  if (Array.isArray(value)) return value.filter((each) => !isPlainObject(each)).flatMap(idsIn);
  return isPlainObject(value) ? Object.values(value).flatMap(idsIn) : [];
}

/** Nobody knows the app's arguments, and the agent may call them anything. A name before an address may hold a comma. */
function isAddresses(text: string): boolean {
  const plain = text.replace(/"[^"]*"\s*(?=<)|\([^()]*\)/g, '');
  const given = plain.split(plain.includes('<') ? /[,;\n]/ : /[,;\s]/).filter((part) => part.trim());
  return given.length > 0 && given.every((part) => address.test(part.trim()));
}
