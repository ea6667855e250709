import type { ChildProcess } from 'node:child_process';
import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject, asObjects, asText, isGiven } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { appVersion } from '../../../../common/version.ts';
import { StdioRpc } from '../../cli/stdio-rpc.ts';
import type { AuthMethod } from '../../contract/engine.ts';
import { AcpRpcError, acpCodes, acpErrorMessage } from './acp-errors.ts';

export interface AcpAgentInfo {
  loadSession: boolean;
  resumeSession: boolean;
  closeSession: boolean;
  images: boolean;
  audio: boolean;
  mcpHttp: boolean;
  authMethods: AuthMethod[];
}

const protocolVersion = 1;

export class AcpConnection extends StdioRpc {
  constructor(child: ChildProcess) {
    super(child, {
      jsonrpc2: true,
      closed: (reason) => acpClosed(reason ? `ACP connection closed (${reason})` : 'ACP connection closed'),
      timeout: (method) => new AcpRpcError('timeout', -32098, `The agent did not answer ${method}.`),
      remote: (error) => new AcpRpcError('remote', asNumber(error.code) ?? acpCodes.internal, acpErrorMessage(error)),
      codeOf: (error) => (error instanceof AcpRpcError ? error.rpcCode : undefined),
    });
  }
}

export function acpClosed(message: string): AcpRpcError {
  return new AcpRpcError('closed', -32099, message);
}

/** The runtime offers the agent neither files nor a terminal. */
export async function acpHandshake(conn: AcpConnection, timeoutMs = 90 * secondMs): Promise<AcpAgentInfo> {
  const hello = {
    protocolVersion,
    clientCapabilities: { fs: { readTextFile: false, writeTextFile: false }, terminal: false },
    clientInfo: { name: 'ostrel', title: 'Tamsel', version: appVersion },
  };
  const answer = asObject(await conn.request('initialize', hello, timeoutMs));
  if ((asNumber(answer.protocolVersion) ?? protocolVersion) !== protocolVersion) {
    throw new AcpRpcError('remote', -32600, 'The agent speaks an unsupported ACP version.');
  }
  const can = asObject(answer.agentCapabilities);
  const { resume, close } = asObject(can.sessionCapabilities);
  const { image, audio } = asObject(can.promptCapabilities);
  return {
    loadSession: can.loadSession === true,
    resumeSession: isGiven(resume) && resume !== false,
    closeSession: isGiven(close) && close !== false,
    images: image === true,
    audio: audio === true,
    mcpHttp: asObject(can.mcpCapabilities).http === true,
    authMethods: asObjects(answer.authMethods).flatMap(authMethod).slice(0, 20),
  };
}

function authMethod({ id, name, description }: JsonObject): AuthMethod | [] {
  if (typeof id !== 'string' || !id || id.length > 200) return [];
  return { id, name: firstChars(asText(name) || id, 200), description: firstChars(asText(description), 500) };
}
