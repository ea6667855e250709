import { jsonObject } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { ExternalScope } from '../../../common/rpc.ts';
import type { Services } from '../../services.ts';
import { findToken, markTokenUsed, type TokenRow, tokenById } from '../../storage/devices/token-rows.ts';

/** The token checks of outside agents, as the HTTP server uses them. */
export interface ExternalAgentAuth {
  authenticate(token: string, loopback: boolean, secure: boolean): ExternalScope | undefined;
  revoked(token: string): boolean;
  /** Reports a revoked member, or (without `memberId`) a deleted chat. Gives the function that stops it. */
  watch(onRemoved: (removed: { conversationId: string; memberId?: string }) => void): () => void;
}

export function externalAgentAuth(services: Pick<Services, 'clock' | 'db' | 'bus' | 'chats'>): ExternalAgentAuth {
  return {
    authenticate(token, loopback, secure) {
      const row = loopback || secure ? findToken(services.db, 'external-agent', token) : undefined;
      const caller = liveCaller(services, row);
      if (caller && row) markTokenUsed(services.db, row, services.clock.now());
      return caller;
    },
    revoked(token) {
      const row = findToken(services.db, 'external-agent', token);
      return row !== undefined && !liveCaller(services, row);
    },
    watch(onRemoved) {
      const stopRevoked = services.bus.on('external.revoked', onRemoved);
      const stopRemoved = services.bus.on('conversation.removed', ({ id }) => onRemoved({ conversationId: id }));
      return () => {
        stopRevoked();
        stopRemoved();
      };
    },
  };
}

/** Whether the token that a caller connected with would still be accepted. */
export function externalTokenLive(
  services: Pick<Services, 'db' | 'chats'>,
  { tokenId, memberId, conversationId }: ExternalScope,
): boolean {
  const caller = liveCaller(services, tokenById(services.db, 'external-agent', tokenId));
  return caller?.memberId === memberId && caller.conversationId === conversationId;
}

export function externalTrusted(services: Pick<Services, 'db'>, caller: ExternalScope): boolean {
  return tokenScopeOf(services, caller)?.trusted === true;
}

export function externalSendOnly(services: Pick<Services, 'db'>, caller: ExternalScope): boolean {
  return tokenScopeOf(services, caller)?.sendOnly === true;
}

function tokenScopeOf(services: Pick<Services, 'db'>, { tokenId }: ExternalScope): JsonObject | undefined {
  return jsonObject<JsonObject>(tokenById(services.db, 'external-agent', tokenId)?.scope);
}

/** A member that was removed and added again does not bring its old token back to life. */
function liveCaller(services: Pick<Services, 'chats'>, row: TokenRow | undefined): ExternalScope | undefined {
  const conversationId = jsonObject<JsonObject>(row?.scope)?.conversationId;
  if (!row?.device_id || row.revoked_at !== null || typeof conversationId !== 'string') return undefined;
  const member = services.chats.members(conversationId).find(({ memberId }) => memberId === row.device_id);
  if (!member || member.joinedAt > row.created_at) return undefined;
  return { kind: 'external', memberId: member.memberId, conversationId, tokenId: row.id };
}
