import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { PersonRole } from '../../../common/records/person.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import type { AgentNeed } from '../../security/agent-need.ts';

/** Who may call a method, and with what. The owner and the owner's devices need no mention. */
export interface RpcRule {
  /** What the call of an agent or a script must pass; the person's own calls skip it. */
  agent: AgentNeed;
  /** A device must be on a secure connection. */
  secure?: boolean;
  /** Outside agents may call it. */
  external?: boolean;
  /** Colleagues may call it: every member, or only a CEO. */
  person?: PersonRole;
  params: JsonSchema;
}

/** The part of a rule that is decided from the scope alone. */
export interface ScopeRule extends Pick<RpcRule, 'secure' | 'external' | 'person'> {
  /** The method has a variant for colleagues and no main handler. */
  personOnly?: boolean;
}

/** Nothing when the scope may call; "insecure" when only the connection is wrong. */
export function ruleRefusal(rule: ScopeRule, scope: CallerScope): 'insecure' | 'scope' | undefined {
  switch (scope.kind) {
    case 'owner':
      return undefined;
    case 'device':
      if (rule.personOnly) return 'scope';
      return rule.secure && !scope.secure ? 'insecure' : undefined;
    case 'person':
      return rule.person === 'member' || (rule.person === 'ceo' && scope.role === 'ceo') ? undefined : 'scope';
    case 'external':
      return rule.external ? undefined : 'scope';
    default:
      return 'scope';
  }
}
