import { letterId } from '../../../common/connectors/letter-id.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { appSource } from '../../../common/origin.ts';
import { isConnectorId } from '../../../common/records/connected-app.ts';
import { countOf, cutText } from '../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../common/text/plain-text.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { ToolPass } from '../../security/gate/gate-request.ts';
import { doesOf } from '../../security/gate/others-steps.ts';
import type { NamedFacts } from '../../security/gate/yes.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { Services } from '../../services.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { givenText } from '../../tools/given-text.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need, Shows, ToolDefinition, ToolNeeds } from '../../tools/tool-definition.ts';
import type { Addressee } from '../../tools/tool-effect.ts';
import { usualPathArgs } from '../../tools/usual-path-args.ts';
import { isMailSender, letterOf } from '../../visibility/colleague-ids.ts';
import { colleaguesBehind, colleagueView } from '../../visibility/colleague-turn.ts';
import { parseAddresses } from '../mail/mime/mail-address.ts';
import { mayBeCircle } from '../mail/rules/exchanges.ts';
import type { McpTool, McpToolResult } from '../mcp/app-connection.ts';
import type { AppToolHost } from './app-tool.ts';
import { AppTool } from './app-tool.ts';
import { priceRefusal } from './call-failure.ts';
import { appInputSchema } from './input-schema.ts';
import { shownLetter } from './mail-files.ts';
import { runOpenCall } from './run-open-call.ts';
import { runProtectedCall } from './run-protected-call.ts';
import { newFileOf, newFileRefusal, savesFile } from './save-app-files.ts';
import { appToolNames } from './tool-names.ts';

const maxDescriptionChars = 400;
const circleText =
  'Three replies went there within a short time, each answered at once: it may be a machine that answers every letter.';

const mailArgs = ['to', 'cc', 'bcc'];
const address = /^(?:[^<>@]*<)?[^\s<>@]+@[^\s<>@]+>?$/;

/** The agents' tools of a connected app. One whose name or schema cannot be used is left out. */
export function appToolDefinitions(
  connector: Connector,
  tools: readonly McpTool[],
  host: AppToolHost,
): ToolDefinition[] {
  if (!isConnectorId(connector.id)) return [];
  const names = appToolNames(
    connector.id,
    tools.map(({ name }) => name),
  );
  return tools.flatMap((tool) => {
    const name = names.get(tool.name);
    // A repeated name stands for its first tool.
    names.delete(tool.name);
    return (name && appToolDefinition(new AppTool(connector, tool, host), name)) || [];
  });
}

function appToolDefinition(tool: AppTool, name: string): ToolDefinition | undefined {
  const inputSchema = appInputSchema(tool.tool.inputSchema);
  if (!inputSchema) return undefined;
  const { isReadOnly, price, priceText, connector } = tool;
  const isMail = connector.transport === 'mail';
  const does = whatItDoes(tool, name);
  return {
    name,
    description: `${priceText ? `Costs ${priceText}. ` : ''}${descriptionOf(tool)}`,
    inputSchema,
    category: isReadOnly ? 'read' : 'write_system',
    does,
    // An app that says nothing of itself may be a mailbox, too.
    shows: isMail ? lettersShown(connector) : tool.tool.annotations?.openWorldHint === false ? 'inside' : 'anything',
    ...(isMail && { lettersWith: (who, { signal }) => lettersWith(tool, who, signal) }),
    needs: needsOf(tool),
    reaches: 'nobody',
    describe: (args, context) => ({
      summary: `${tool.app}: ${tool.title}${priceText ? ` (${priceText})` : ''}`,
      wish: (isMail && does === 'sends' && letterWish(tool, addresseesIn(tool, args))) || wishOf(tool, args, context),
      given: newFileOf(tool, args, context) ? '' : givenText(isMail ? shownLetter(args, context.services) : args),
      resource: `app://${connector.id}`,
      reversible: !tool.mayAct,
      external: tool.mayAct,
      ...(does === 'sends' && { writesTo: addresseesIn(tool, args) }),
    }),
    ...(price !== undefined && { refusedNow: ({ services }) => priceRefusal(tool, services) }),
    ...(savesFile(tool) && { refusedNow: newFileRefusal }),
    suppressResultReplay: () => tool.isProtected(),
    ...(isReply(tool) && {
      lookUp: (args: JsonObject, context: ToolContext) => replyHead(tool, args, context),
    }),
    ...(isMail &&
      tool.tool.name === 'send' && {
        lookUp: async ({ replyTo }: JsonObject, { signal }: ToolContext) => {
          const head = replyTo ? await callReplyHead(tool, { id: replyTo }, signal) : undefined;
          return { asks: answeredText(head), names: threadNamed(head) };
        },
      }),
    ...(sortedMailbox(tool) !== undefined && {
      lookUp: async (args: JsonObject, context: ToolContext) => {
        const isAsked = colleagueView(context.services, context.runId) && doesOf({ does }, args, context) === 'changes';
        return { given: isAsked ? await letterHead(tool, args, context.signal) : undefined };
      },
    }),
    run: (args, context) => (tool.isProtected() ? runProtectedCall : runOpenCall)(tool, args, context),
  };
}

function wishOf(tool: AppTool, args: JsonObject, context: ToolContext): string | undefined {
  const target = newFileOf(tool, args, context);
  if (target) return `save an attachment as ${target}`;
  if (tool.connector.transport === 'mail') return undefined;
  return `use "${tool.title}" of ${tool.app}${tool.priceText ? ` for ${tool.priceText}` : ''}`;
}

/** Of several letters, each question says whom its own is for. */
function letterWish({ app }: AppTool, people: readonly Addressee[]): string | undefined {
  if (people.length === 0) return undefined;
  const named = people.map(({ address }) => address);
  return `write to ${named.length > 3 ? countOf(named.length, 'address', 'addresses') : listText(named)} from ${app}`;
}

/** An app's tool that says nothing of itself sends. A letter that is marked or moved is the turn's own, or it was there before. */
function whatItDoes(tool: AppTool, name: string): ToolDefinition['does'] {
  if (savesFile(tool)) return ({ path }) => (path ? 'adds' : 'reads');
  if (tool.isReadOnly) return 'reads';
  if (!isSorting(tool)) return sortedMailbox(tool) === undefined ? 'sends' : 'changes';
  const mover = name.replace(/[^.]*$/, 'move');
  return ({ id }, context) =>
    id === undefined || isOwnLetter(context, letterId(tool.connector.id, asText(id)), mover) ? 'adds' : 'changes';
}

function lettersShown(mailbox: Connector) {
  return ({ id }: JsonObject, people: readonly string[]): Shows => {
    const letter = id === undefined ? '' : letterId(mailbox.id, asText(id));
    return people.some((one) => letterOf(one) === letter) ? 'outside' : 'letters';
  };
}

function isReply({ connector, tool }: AppTool): boolean {
  return connector.transport === 'mail' && tool.name === 'reply';
}

function readAddressee({ address, name }: JsonObject): Addressee {
  return { address: asText(address), name: asText(name) };
}

/** From whom it is, and about what: nobody knows a letter by its id. */
async function letterHead({ connector, host }: AppTool, { id }: JsonObject, signal: AbortSignal) {
  const letter = await host.call(connector, 'read', { id }, signal).catch(() => undefined);
  const [first] = letter && !letter.isError ? letter.content : [];
  return first?.type === 'text' ? first.text.split('\n\n')[0] : undefined;
}

function callReplyHead({ connector, host }: AppTool, args: JsonObject, signal: AbortSignal) {
  return host.call(connector, 'reply_head', args, signal).catch(() => undefined);
}

function answeredText(head: McpToolResult | undefined): string | undefined {
  return asObject(head?.structuredContent).answered === true
    ? 'This letter was answered before, perhaps by you on another device.'
    : undefined;
}

/** With which the mailbox finds out whether somebody has written there since. */
function threadNamed(head: McpToolResult | undefined): NamedFacts {
  const { thread } = asObject(head?.structuredContent);
  return typeof thread === 'string' ? { thread } : {};
}

/** A mailbox that cannot be reached says why when the reply itself is tried. */
async function replyHead(tool: AppTool, args: JsonObject, { signal, services, runId }: ToolContext) {
  const head = await callReplyHead(tool, args, signal);
  if (!head) return { given: 'to: not known, as the mailbox did not answer' };
  const { content, isError, structuredContent } = head;
  const given = content.map((part) => (part.type === 'text' ? part.text : '')).join('');
  if (isError) throwBadRequest(given);
  const { to, cc, writesTo } = asObject(structuredContent);
  const isPlain = !args.files && !args.again;
  const addressees = asObjects(writesTo).map(readAddressee);
  const only = addressees.length === 1 ? addressees[0]?.address.toLowerCase() : undefined;
  const wish = letterWish(tool, addressees);
  const isCircle =
    only !== undefined && colleagueView(services, runId)?.isMail && mayBeCircle(services, tool.connector.id, only);
  const asks = answeredText(head) ?? (isCircle ? circleText : undefined);
  return {
    given,
    ...(asks && { asks }),
    ...(wish && { wish }),
    writesTo: addressees,
    names: {
      ...threadNamed(head),
      ...(isPlain && {
        reply: {
          to: `${asText(to)} ${asText(cc)}`,
          only,
          text: asText(args.text),
          letter: letterId(tool.connector.id, asText(args.id)),
        },
      }),
    },
  };
}

function needsOf(tool: AppTool): ToolNeeds {
  const { isReadOnly, price, connector } = tool;
  // A mailbox gets the files themselves. Its folders are none of this PC.
  const isMail = connector.transport === 'mail';
  const isSaved = savesFile(tool);
  return {
    gate: price === undefined ? undefined : 'money',
    files: isSaved ? ['path'] : isMail ? ['files'] : usualPathArgs,
    access: !isSaved && (isReadOnly || isMail) ? 'read' : 'write',
    ofApp: isMail ? undefined : true,
    secrets: true,
    series: isReadOnly || undefined,
    more: (_, { services }) =>
      isReadOnly || isSorting(tool)
        ? readingNeeds(tool, services)
        : [
            { capability: 'message', mailbox: sortedMailbox(tool) },
            ...(tool.mayCost && price === undefined
              ? [{ capability: 'money', unsure: true, tool: passOf(tool, services) } as const]
              : []),
          ],
  };
}

function passOf({ connector, tool, app, title }: AppTool, { apps }: Services): ToolPass {
  const { id, key } = apps.consent.passTo(connector, app);
  return { id, key, offered: stepFingerprint(tool.name, tool), name: `"${title}" of ${app}` };
}

/** A question tells the app something too, and a program on this PC may pass it on. A mailbox is the person's own. */
function readingNeeds({ connector, app }: AppTool, { apps }: Services): Need[] {
  if (connector.transport === 'mail') return [{ capability: 'read', mailbox: appSource(connector.id) }];
  if (connector.transport === 'http') return [{ capability: 'web', site: urlHost(connector.url), ofOwner: true }];
  return [{ capability: 'web', connector: apps.consent.passTo(connector, app), ofOwner: true }];
}

/** Set for a step that changes a mailbox and reaches nobody. */
function sortedMailbox({ connector, tool }: AppTool): string | undefined {
  const isInside = connector.transport === 'mail' && tool.annotations?.openWorldHint === false;
  return isInside ? appSource(connector.id) : undefined;
}

/** Marks, folders and drafts are no messages to anybody, and can be undone: whoever may read the mailbox may sort it. */
function isSorting(tool: AppTool): boolean {
  return sortedMailbox(tool) !== undefined && tool.tool.annotations?.destructiveHint === false;
}

function descriptionOf({ app, tool }: AppTool): string {
  const title = plainSnippet(tool.title || tool.annotations?.title, 120);
  const description = plainSnippet(tool.description, maxDescriptionChars);
  const isRepeated = description.toLowerCase().startsWith(title.toLowerCase());
  const text = title && description && !isRepeated ? `${title}. ${description}` : description || title;
  return cutText(`${app}: ${text || plainSnippet(tool.name, 120)}`, maxDescriptionChars);
}

// Whom a call of an app writes to, and whether a mailbox has written to them before.

/** Of an app whose arguments nobody knows, each that is an address or a list of some. The agent may call them anything. */
function addresseesIn({ connector }: AppTool, args: JsonObject): Addressee[] {
  const isMail = connector.transport === 'mail';
  const texts = isMail ? mailArgs.flatMap((name) => textsIn(args[name])) : textsIn(args).filter(isAddresses);
  return texts.flatMap((text) => parseAddresses(text).map((one) => ({ address: one.address })));
}

/** The folder of sent mail has whatever went out from there, by whomever. */
async function lettersWith({ connector, host }: AppTool, who: string, signal: AbortSignal) {
  const people = async (side: 'from' | 'to', args: JsonObject) => {
    const found = await host
      .call(connector, 'search', { ...args, [side]: who, limit: 50 }, signal)
      .catch(() => undefined);
    const messages = asObjects(asObject(found?.structuredContent).messages);
    return messages.flatMap((message) => parseAddresses(asText(message[side])));
  };
  const [from, to] = await Promise.all([people('from', {}), people('to', { folder: 'sent' })]);
  return { from, to };
}

function isAddresses(text: string): boolean {
  return text.split(/[,;]/).every((part) => address.test(part.trim()));
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return Array.isArray(value) || isPlainObject(value) ? Object.values(value).flatMap(textsIn) : [];
}

/**
 * Whether the letter is one that the turn is about; any may be where nobody knows which these are. Where the turn has moved
 * it, `mover` has told its new id.
 */
function isOwnLetter({ services, runId }: ToolContext, letter: string, mover: string): boolean {
  const senders = colleaguesBehind(services, runId).filter(isMailSender);
  const own = new Set(senders.map(letterOf));
  if (own.has(undefined)) return true;
  const mailbox = mover.replace(/^app\.|\.[^.]*$/g, '');
  const moves = new Set<string>();
  for (const { kind, name, data } of services.runs.items(runId, { kinds: ['tool_call', 'tool_result'] })) {
    const callId = asText(data.callId);
    if (name !== mover) continue;
    if (kind === 'tool_call' && own.has(letterId(mailbox, asText(asObject(data.args).id)))) moves.add(callId);
    const [, id] = (kind === 'tool_result' && moves.has(callId) && / New id: (.+)$/.exec(asText(data.output))) || [];
    if (id) own.add(letterId(mailbox, id));
  }
  return own.has(letter);
}
