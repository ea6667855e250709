import { cardNumber, passesLuhn } from '../secrets/payment-numbers.ts';
import {
  cardDatePattern,
  cardFieldNames,
  cardWords,
  isNamedFor,
  secretFieldPattern,
} from '../secrets/secret-field-labels.ts';
import { escapeRegExp } from '../text/escape.ts';
import { type InputTypes, inputTypes } from './input-types.ts';

export interface SecretFieldRules {
  inputs: InputTypes;
  /** The sources of patterns for a field's names and labels: of a secret, and of a date that is one beside a card. */
  labels: string;
  cardDates: string;
  isNamedFor: typeof isNamedFor;
  /** The same for the number or the code of a card. */
  cards: string;
  /** The same for the names of fields for card data. */
  cardFields: string;
  /** The same for the digits of such a number, in which the last one is a check digit. */
  cardNumbers: string;
  passesLuhn: typeof passesLuhn;
  /** An `autocomplete` that says what else a field is for. */
  ordinary: string;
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
  inputs: inputTypes,
  labels: secretFieldPattern.source,
  cardDates: cardDatePattern.source,
  isNamedFor,
  cards: cardWords.source,
  cardFields: cardFieldNames.source,
  cardNumbers: cardNumber.source,
  passesLuhn,
  ordinary:
    '^(?:(?:.+-)?name|username|honorific-.+|organization.*|street-address|address-.+|postal-code|country|email|tel(?:-.+)?|url|bday(?:-.+)?|sex|language|transaction-.+)$',
  paymentHosts: `(?:^|\\.)(?:${paymentDomains.map(escapeRegExp).join('|')})$|^checkoutshopper-`,
};
