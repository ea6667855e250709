import { type ConnectorTransport, connectorHas } from '../../../common/connectors/transports.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { appSource, type Origin } from '../../../common/origin.ts';
import { maskStrings } from '../../../common/redaction/mask-strings.ts';
import { guarded } from '../../../machine/log/log.ts';
import { type UsedSecrets, useSecrets } from '../../security/secrets/tools/use-secrets.ts';
import type { MailConnector } from '../../storage/connectors/connector.ts';
import { refuseMasks } from '../../tools/pipeline/keep-values.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { factsOf, hideOwnSecrets } from '../connector-facts.ts';
import { newMessageId } from '../mail/mime/build-message.ts';
import { parseAddresses } from '../mail/mime/mail-address.ts';
import { noteExchange } from '../mail/rules/exchanges.ts';
import { noteSendingTurn } from '../mail/sending-turns.ts';
import type { McpToolResult } from '../mcp/app-connection.ts';
import type { AppTool } from './app-tool.ts';
import { withMailFiles } from './mail-files.ts';

/** Takes the secrets that the arguments name. Nothing was sent when it fails. */
export async function secretsForCall({ connector }: AppTool, args: JsonObject, context: ToolRun): Promise<UsedSecrets> {
  refuseMasks(JSON.stringify(args));
  return useSecrets(context, [JSON.stringify(args)], factsOf(connector).receiver(connector));
}

/** Calls the app, and books what that costs. */
export async function sendCall(
  { connector, tool, host, price }: AppTool,
  args: JsonObject,
  secrets: UsedSecrets,
  context: ToolRun,
): Promise<McpToolResult> {
  const { services, agent, signal } = context;
  const filled = maskStrings(args, secrets.fill);
  const connectorOf = (id: string) => host.state(id)?.connector;
  const sent = connectorHas(connector, 'letters')
    ? withMessageId(
        connector,
        tool.name,
        markAutoReply(connector, await withMailFiles(filled, context), startOf(context), connectorOf),
        context,
      )
    : filled;
  const result = await host.call(connector, tool.name, sent, signal);
  if (sent.autoReplied && tool.name === 'reply' && !result.isError) {
    for (const { address } of parseAddresses(asText(asObject(result.structuredContent).to)))
      noteExchange(services, connector.id, address);
  }
  if (typeof price === 'number' && !result.isError) {
    const ref = `app:${connector.name}:${tool.name}`;
    guarded(services.log, 'app call spend not recorded', () =>
      services.spend.record({ agentId: agent.id, amount: price, currency: 'USD', kind: 'other', ref }),
    );
  }
  return result;
}

/** Given here, so that the turn is known before the letter leaves. */
function withMessageId(connector: MailConnector, tool: string, args: JsonObject, { services, runId, yes }: ToolRun) {
  if (tool !== 'send' && tool !== 'reply') return args;
  const messageId = newMessageId(connector.mail.address);
  noteSendingTurn(services, messageId, runId);
  return { ...args, messageId, thread: yes.named?.thread };
}

/** What comes back of a call without the secrets that went into it, and without any other that is known. */
export function answerMask({ connector }: AppTool, secrets: UsedSecrets, { services }: ToolContext) {
  return (text: string) => maskText(services, hideOwnSecrets(connector, secrets.mask(text)));
}

/** A task that new mail led to is still an answer to it, unless a person said meanwhile what to do. */
function startOf({ services, agent, runId, origin, taskId, conversationId }: ToolContext): Origin | undefined {
  if (services.runs.get(runId)?.trigger === 'answer' || services.turns.personSpoke(agent.id, runId)) return undefined;
  return origin ?? (taskId && !conversationId ? services.tasks.repo.get(taskId)?.origin : undefined);
}

interface AppConnector {
  transport: ConnectorTransport;
}

/** Mail that is sent in work which new mail started says so, so that two machines never answer each other for ever. */
export function markAutoReply(
  connector: AppConnector,
  args: JsonObject,
  origin: Pick<Origin, 'source'> | undefined,
  connectorOf: (appId: string) => AppConnector | undefined,
): JsonObject {
  const prefix = appSource('');
  const { source = '' } = origin ?? {};
  const isStartedByMail =
    source.startsWith(prefix) && connectorHas(connectorOf(source.slice(prefix.length)), 'letters');
  return connectorHas(connector, 'letters') && isStartedByMail ? { ...args, autoReplied: true } : args;
}
