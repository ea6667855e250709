import { isPlainObject, type JsonObject } from '../../../common/json.ts';

export type JsonRpcId = string | number;

export type JsonRpcMessage =
  | { kind: 'invalid' }
  | { kind: 'request'; id: JsonRpcId; method: string; params?: JsonObject; badParams: boolean }
  | { kind: 'notification'; method: string; params?: JsonObject }
  | { kind: 'response'; id: JsonRpcId; result?: unknown; error?: unknown };

const maxNameChars = 200;

export function classifyJsonRpc(message: unknown): JsonRpcMessage {
  if (!isPlainObject(message) || message.jsonrpc !== '2.0') return { kind: 'invalid' };
  const { id, method, result, error } = message;
  if (method === undefined) {
    return isId(id) && ('result' in message || 'error' in message)
      ? { kind: 'response', id, result, error }
      : { kind: 'invalid' };
  }
  if (typeof method !== 'string' || !method || method.length > maxNameChars) return { kind: 'invalid' };
  const params = isPlainObject(message.params) ? message.params : undefined;
  if (id === undefined) return { kind: 'notification', method, params };
  if (!isId(id)) return { kind: 'invalid' };
  return { kind: 'request', id, method, params, badParams: message.params !== undefined && !params };
}

export function rpcResult(id: JsonRpcId, result: unknown): JsonObject {
  return { jsonrpc: '2.0', id, result };
}

export function rpcFailure(id: JsonRpcId | null, code: number, message: string): JsonObject {
  return { jsonrpc: '2.0', id, error: { code, message } };
}

function isId(id: unknown): id is JsonRpcId {
  return typeof id === 'string' ? id.length <= maxNameChars : Number.isFinite(id);
}
