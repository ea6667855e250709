import type { SecretCare } from '../../../common/browser/side-request.ts';
import type { SecretKind } from '../../../common/records/secret.ts';
import { rulesByWord } from '../../../common/word-rules.ts';

interface KindRules {
  /** What a page may do with the value. */
  care: SecretCare;
  /** The page that gives it out and the address that takes it are often neighbours. */
  isKey: boolean;
  /** It is stored in a form of its own, or masked in another way than a plain value: it gets no other kind without its value. */
  ownForm: boolean;
  /** Its hint tells of the value, and so must go with it. */
  hintTells: boolean;
}

const kinds: Readonly<Record<SecretKind, KindRules>> = {
  api_key: { care: 'covered', isKey: true, ownForm: false, hintTells: false },
  token: { care: 'covered', isKey: true, ownForm: false, hintTells: false },
  password: { care: 'secret-field', isKey: false, ownForm: false, hintTells: false },
  card: { care: 'secret-field', isKey: false, ownForm: false, hintTells: true },
  note: { care: 'covered', isKey: false, ownForm: false, hintTells: false },
  totp: { care: 'covered', isKey: false, ownForm: true, hintTells: true },
  text: { care: 'shown', isKey: false, ownForm: true, hintTells: true },
  'input-sequence': { care: 'covered', isKey: false, ownForm: true, hintTells: true },
};

export const rulesOfKind = rulesByWord<SecretKind, KindRules>(kinds, {
  care: 'covered',
  isKey: false,
  ownForm: false,
  hintTells: false,
});

export function careOf(kind: SecretKind | undefined): SecretCare {
  return kind ? rulesOfKind(kind).care : 'covered';
}
