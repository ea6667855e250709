import type { JsonObject } from '../../../common/json.ts';
import { asObject, asText } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { emitEvent } from '../contract/engine-event.ts';
import type { EngineRequest } from '../contract/engine-request.ts';
import type { AcpAgent, AcpSession } from './connection/acp-agent.ts';
import { AcpRpcError, acpCodes, isAcpAuthRequired, isAcpError } from './connection/acp-errors.ts';
import { hubServer } from './launch/acp-agents.ts';
import type { McpAddresses } from './mcp-addresses.ts';

interface Opening {
  agent: AcpAgent;
  addresses: McpAddresses;
  request: EngineRequest;
  cwd: string;
}

/** Opens a new session, or the stored one that the running agent does not hold. Nothing when that one is lost. */
export async function openAcpSession(opening: Opening): Promise<AcpSession | undefined> {
  const { agent, addresses, request, cwd } = opening;
  const ref = request.session?.ref;
  if (ref && !agent.info.resumeSession && !agent.info.loadSession) return undefined;
  const { mcpServers, key } = await hub(opening);
  try {
    const params = { cwd, mcpServers };
    const answer = await (ref
      ? reopen(agent, { sessionId: ref, ...params })
      : agent.conn.request('session/new', params, 60 * secondMs));
    const id = ref ?? asText(asObject(answer).sessionId);
    if (!id || id.length > 500) throw new AcpRpcError('remote', acpCodes.internal, 'no session id');
    return agent.addSession({ id, cwd, proxyKey: key }, answer);
  } catch (error) {
    addresses.drop(key);
    if (ref && isAcpError(error, 'remote') && !isAcpAuthRequired(error)) return undefined;
    throw error;
  }
}

async function reopen({ conn, info }: AcpAgent, params: JsonObject): Promise<unknown> {
  const send = (method: string) => conn.request(method, params, 120 * secondMs);
  if (!info.resumeSession) return send('session/load');
  return send('session/resume').catch((error) => {
    if (info.loadSession && isAcpError(error, 'remote') && error.rpcCode === acpCodes.methodNotFound) {
      return send('session/load');
    }
    throw error;
  });
}

/** The route is bound at once: the agent lists the tools while it opens the session. */
async function hub({ agent, addresses, request }: Opening): Promise<{ mcpServers: JsonObject[]; key?: string }> {
  if (!request.mcp) return { mcpServers: [] };
  if (!agent.info.mcpHttp) {
    emitEvent(request, { type: 'status', note: `${agent.launch.name} cannot use Tamsel tools (no HTTP MCP)` });
    return { mcpServers: [] };
  }
  const { key, url } = await addresses.endpoint();
  addresses.bind(key, request.mcp);
  return { mcpServers: [{ type: 'http', name: hubServer, url, headers: [] }], key };
}
