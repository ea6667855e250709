/** What a step on an element would touch, as far as its effect on others depends on it. */
export interface ElementFacts {
  role: string;
  name: string;
  /** The page says so of an element that may be anything. */
  claimsRole?: true;
  /** Without query and fragment. */
  url: string;
  /** Of buttons alone. */
  inputType?: string;
  /** In a form, a dialog, or a composer without either. */
  inForm: boolean;
  formHasText: boolean;
  formHasPayment: boolean;
  /** It takes several lines of text. */
  focusEditable: boolean;
  /** The name of the form's default button. */
  defaultSubmitName?: string;
  nearbyText?: string;
  /** SHA-256 of the texts about to be sent; empty when there are none. */
  textHash: string;
  /** Their beginning, long enough that what is masked in it is whole. */
  preview: string;
}

/** An element that somebody agreed to. */
export type AgreedElement = Pick<ElementFacts, 'role' | 'name'>;
