import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { appSource } from '../../../common/origin.ts';
import { isConnectorId } from '../../../common/records/connected-app.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../common/text/plain-text.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { ToolPass } from '../../security/gate/gate-request.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { Services } from '../../services.ts';
import { givenText } from '../../tools/given-text.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Does, Need, ToolDefinition, ToolNeeds } from '../../tools/tool-definition.ts';
import type { Connector } from '../files/connector.ts';
import type { McpTool } from '../mcp/app-connection.ts';
import { AppTool } from './app-tool.ts';
import type { AppToolHost } from './app-tool-host.ts';
import { appInputSchema } from './input-schema.ts';
import { withFileNames } from './mail-files.ts';
import { priceRefusal } from './price-refusal.ts';
import { runOpenCall } from './run-open-call.ts';
import { runProtectedCall } from './run-protected-call.ts';
import { appToolNames } from './tool-names.ts';

const maxDescriptionChars = 400;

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
  return {
    name,
    description: `${priceText ? `Costs ${priceText}. ` : ''}${descriptionOf(tool)}`,
    inputSchema,
    category: isReadOnly ? 'read' : 'write_system',
    does: doesOf(tool),
    needs: needsOf(tool),
    describe: (args, { services }) => ({
      summary: `${tool.app}: ${tool.title}${priceText ? ` (${priceText})` : ''}`,
      given: givenText(isMail ? withFileNames(args, services) : args),
      resource: `app://${connector.id}`,
      reversible: !tool.mayAct,
      external: tool.mayAct,
    }),
    ...(price !== undefined && { refusedNow: ({ services }) => priceRefusal(tool, services) }),
    suppressResultReplay: () => tool.isProtected(),
    ...(isReply(tool) && {
      lookUp: async (args: JsonObject, { signal }: ToolContext) => ({ given: await replyHead(tool, args, signal) }),
    }),
    run: (args, context) => (tool.isProtected() ? runProtectedCall : runOpenCall)(tool, args, context),
  };
}

/** An app's tool that says nothing of itself sends. */
function doesOf(tool: AppTool): Does {
  if (tool.isReadOnly) return 'reads';
  if (isSorting(tool)) return 'adds';
  return sortedMailbox(tool) === undefined ? 'sends' : 'changes';
}

function isReply({ connector, tool }: AppTool): boolean {
  return connector.transport === 'mail' && tool.name === 'reply';
}

/** A mailbox that cannot be reached says why when the reply itself is tried. */
async function replyHead({ connector, host }: AppTool, args: JsonObject, signal: AbortSignal): Promise<string> {
  const head = await host.call(connector, 'reply_head', args, signal).catch(() => undefined);
  if (!head) return 'to: not known, as the mailbox did not answer';
  const { content, isError } = head;
  const text = content.map((part) => (part.type === 'text' ? part.text : '')).join('');
  return isError ? throwBadRequest(text) : text;
}

function needsOf(tool: AppTool): ToolNeeds {
  const { isReadOnly, price, connector } = tool;
  // A mailbox gets the files themselves. Its folders are none of this PC.
  const isMail = connector.transport === 'mail';
  return {
    gate: price === undefined ? undefined : 'money',
    files: isMail ? ['files'] : ['path', 'paths', 'cwd', 'folder', 'dir', 'files'],
    access: isReadOnly || isMail ? 'read' : 'write',
    ofApp: isMail ? undefined : true,
    secrets: true,
    series: isReadOnly || undefined,
    more: (_, { services }) =>
      isReadOnly || isSorting(tool)
        ? readingNeeds(tool, services)
        : [
            { capability: 'message', mailbox: sortedMailbox(tool) },
            ...(tool.mayCost && price === undefined
              ? [{ capability: 'money', tool: passOf(tool, services) } as const]
              : []),
          ],
  };
}

function passOf({ connector, tool, app, title }: AppTool, { apps }: Services): ToolPass {
  const { id, key } = apps.consent.passTo(connector, app);
  return { id, key, offered: stepFingerprint(tool.name, tool), name: title };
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
