import type { ChildProcess } from 'node:child_process';
import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asText } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { WireProfile } from '../../cli/stdio-rpc.ts';
import { StdioRpc } from '../../cli/stdio-rpc.ts';
export const methodNotFound = -32601;

export class CodexRpcError extends Error {
  constructor(
    readonly rpcCode: number,
    message: string,
    readonly data?: unknown,
  ) {
    super(message);
  }
}

const unanswered = 'codex did not answer ';

const codexWire: WireProfile = {
  jsonrpc2: false,
  // A line may hold several pictures.
  lineMax: 96 * mebibyte,
  closed: (reason) => new Error(`codex connection closed${reason ? ` (${reason})` : ''}`),
  timeout: (method) => new CodexRpcError(-32000, unanswered + method),
  remote: ({ code, message, data }) =>
    new CodexRpcError(asNumber(code) ?? -32000, firstChars(asText(message), 300) || 'codex error', data),
  codeOf: (error) => (error instanceof CodexRpcError ? error.rpcCode : undefined),
};

export class CodexConnection extends StdioRpc {
  constructor(child: ChildProcess) {
    super(child, codexWire);
  }
}

export type CodexRpc = Pick<CodexConnection, 'request'>;

export function isUnanswered(error: unknown): boolean {
  return error instanceof CodexRpcError && error.message.startsWith(unanswered);
}

/** For a request whose failure changes nothing for the caller. Says whether it worked. */
export function tryRequest(rpc: CodexRpc, method: string, params: JsonObject, timeoutMs?: number): Promise<boolean> {
  return rpc.request(method, params, timeoutMs).then(
    () => true,
    () => false,
  );
}
