import { secretFieldLabelPattern } from '../secrets/secret-field-labels.ts';
import { escapeRegExp } from '../text/escape.ts';

export interface SecretFieldRules {
  /** The source of a pattern for a field's names and labels. */
  labels: string;
  /** The source of a pattern for hosts whose frames take payments: every field in one counts. */
  paymentHosts: string;
}

/** Who takes card payments in frames of their own. */
const paymentDomains = [
  'stripe.com',
  'stripe.network',
  'adyen.com',
  'adyenpayments.com',
  'braintreegateway.com',
  'braintree-api.com',
  'paypal.com',
  'paypalobjects.com',
  'mollie.com',
  'checkout.com',
];

export const secretFieldRules: SecretFieldRules = {
  labels: secretFieldLabelPattern.source,
  paymentHosts: `(?:^|\\.)(?:${paymentDomains.map(escapeRegExp).join('|')})$|^checkoutshopper-`,
};
