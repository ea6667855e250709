import { letterId } from '../../../common/connectors/letter-id.ts';
import { throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { appSource } from '../../../common/origin.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { doesOf } from '../../security/gate/others-steps.ts';
import type { NamedFacts } from '../../security/gate/yes.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { givenText } from '../../tools/given-text.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Shows, ToolDefinition } from '../../tools/tool-definition.ts';
import type { Addressee } from '../../tools/tool-effect.ts';
import { isMailSender, letterOf } from '../../visibility/colleague-ids.ts';
import { colleaguesBehind, colleagueView } from '../../visibility/colleague-turn.ts';
import { parseAddresses } from '../mail/mime/mail-address.ts';
import { mayBeCircle } from '../mail/rules/exchanges.ts';
import type { McpToolResult } from '../mcp/app-connection.ts';
import type { AppTool, ToolTraits } from './app-tool.ts';
import { addresseesIn } from './app-tool.ts';
import { shownLetter } from './mail-files.ts';
import { whyNotLooked } from './run-open-call.ts';
import { newFileOf, newFileRefusal, savesFile } from './save-app-files.ts';

const circleText =
  'Three replies went there within a short time, each answered at once: it may be a machine that answers every letter.';

/** A mailbox is the person's own, and sells nothing. It gets the files themselves, and its folders are none of this PC. */
export function mailboxToolTraits(tool: AppTool, name: string): ToolTraits {
  const { connector, isReadOnly } = tool;
  const does = whatItDoes(tool, name);
  const isSaved = savesFile(tool);
  return {
    does,
    shows: lettersShown(connector),
    lettersWith: (who, { signal }) => lettersWith(tool, who, signal),
    needs: { files: isSaved ? ['path'] : ['files'], access: isSaved ? 'write' : 'read', ofApp: undefined },
    more: () =>
      isReadOnly || isSorting(tool)
        ? [{ capability: 'read', mailbox: appSource(connector.id) }]
        : [{ capability: 'message', mailbox: sortedMailbox(tool) }],
    describe: (args, context) => {
      const target = newFileOf(tool, args, context);
      if (target) return { wish: `save an attachment as ${target}`, given: '' };
      const given = givenText(shownLetter(args, context.services));
      if (does !== 'sends') return { wish: undefined, given };
      const writesTo = addresseesIn([args.to, args.cc, args.bcc]);
      return { wish: letterWish(tool, writesTo), given, writesTo };
    },
    refusedNow: isSaved ? newFileRefusal : undefined,
    lookUp: lookUpOf(tool, does),
  };
}

/** A letter that is marked or moved is the turn's own, or it was there before. */
function whatItDoes(tool: AppTool, name: string): ToolDefinition['does'] {
  if (savesFile(tool)) return ({ path }) => (path ? 'adds' : 'reads');
  if (tool.isReadOnly) return 'reads';
  if (!isSorting(tool)) return sortedMailbox(tool) === undefined ? 'sends' : 'changes';
  const mover = `${withoutEnd(name, /[^.]/)}move`;
  return ({ id }, context) =>
    id === undefined || isOwnLetter(context, letterId(tool.connector.id, asText(id)), mover) ? 'adds' : 'changes';
}

/** Set for a step that changes a mailbox and reaches nobody. */
function sortedMailbox({ connector, tool }: AppTool): string | undefined {
  return tool.annotations?.openWorldHint === false ? appSource(connector.id) : undefined;
}

/** Marks, folders and drafts are no messages to anybody, and can be undone: whoever may read the mailbox may sort it. */
function isSorting(tool: AppTool): boolean {
  return sortedMailbox(tool) !== undefined && tool.tool.annotations?.destructiveHint === false;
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

function lettersShown(mailbox: Connector) {
  return ({ id }: JsonObject, people: readonly string[]): Shows => {
    const letter = id === undefined ? '' : letterId(mailbox.id, asText(id));
    return people.some((one) => letterOf(one) === letter) ? 'outside' : 'letters';
  };
}

/** The folder of sent mail has whatever went out from there, by whomever. */
async function lettersWith({ connector, host }: AppTool, who: string, signal: AbortSignal) {
  const people = async (side: 'from' | 'to', args: JsonObject) => {
    const found = await host
      .call(connector, 'search', { ...args, [side]: who, limit: 50 }, signal)
      .catch(() => undefined);
    const messages = asObjects(asObject(found?.structuredContent).messages);
    const fields = side === 'to' ? ['to', 'cc', 'bcc'] : [side];
    return messages.flatMap((message) => fields.flatMap((field) => parseAddresses(asText(message[field]))));
  };
  const [from, to] = await Promise.all([people('from', {}), people('to', { folder: 'sent' })]);
  return { from, to };
}

/** Of several letters, each question says whom its own is for. */
function letterWish({ app }: AppTool, people: readonly Addressee[]): string | undefined {
  if (people.length === 0) return undefined;
  const named = people.map(({ address }) => address);
  return `write to ${named.length > 3 ? countOf(named.length, 'address', 'addresses') : listText(named)} from ${app}`;
}

/** What only the mailbox knows of the step, and the person is to read with the question. */
function lookUpOf(tool: AppTool, does: ToolDefinition['does']): ToolDefinition['lookUp'] {
  if (sortedMailbox(tool) !== undefined) {
    return async (args, context) => {
      const isAsked = colleagueView(context.services, context.runId) && doesOf({ does }, args, context) === 'changes';
      return { given: isAsked ? await letterHead(tool, args, context.signal) : undefined };
    };
  }
  if (tool.tool.name === 'reply') return (args, context) => replyHead(tool, args, context);
  if (tool.tool.name !== 'send') return undefined;
  return async ({ replyTo: id }, { signal }) => {
    const { connector, host } = tool;
    const head = id ? await host.call(connector, 'reply_head', { id }, signal).catch(() => undefined) : undefined;
    return { asks: answeredText(head), names: threadNamed(head) };
  };
}

/** From whom it is, and about what: nobody knows a letter by its id. */
async function letterHead({ connector, host }: AppTool, { id }: JsonObject, signal: AbortSignal) {
  const letter = await host.call(connector, 'read', { id }, signal).catch(() => undefined);
  const [first] = letter && !letter.isError ? letter.content : [];
  return first?.type === 'text' ? first.text.split('\n\n')[0] : undefined;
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

/** Fails where nobody can say whom the reply would reach: the next moment it might. */
async function replyHead(tool: AppTool, args: JsonObject, context: ToolContext) {
  const { signal, services, runId } = context;
  const head = await tool.host
    .call(tool.connector, 'reply_head', args, signal)
    .catch((error: unknown) => throwUnavailable(whyNotLooked(tool, error, context)));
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

function readAddressee({ address, name }: JsonObject): Addressee {
  return { address: asText(address), name: asText(name) };
}
