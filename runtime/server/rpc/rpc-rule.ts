import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { PersonRole } from '../../../common/records/person.ts';
import type { CallerScope, DeviceScope, PersonScope } from '../../../common/rpc.ts';
import type { CallRule } from '../../security/agent-need.ts';

/** Who may call a method, and with what. The owner and the owner's devices need no mention. */
export interface RpcRule extends CallRule {
  /** The devices of the owner and of colleagues must be on a secure connection. */
  secure?: boolean;
  /** Outside agents may call it. */
  external?: boolean;
  /** Colleagues may call it: every member, or only a CEO. */
  person?: PersonRole;
  params: JsonSchema;
  /** Its answer may go compressed to other devices. */
  isLongList?: true;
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
      return rule.personOnly ? 'scope' : connectionRefusal(rule, scope);
    case 'person': {
      const isAdmitted = rule.person === 'member' || (rule.person === 'ceo' && scope.role === 'ceo');
      return isAdmitted ? connectionRefusal(rule, scope) : 'scope';
    }
    case 'external':
      return rule.external ? undefined : 'scope';
    default:
      return 'scope';
  }
}

function connectionRefusal({ secure: needsSecure }: ScopeRule, { secure }: DeviceScope | PersonScope) {
  return needsSecure && !secure ? 'insecure' : undefined;
}
