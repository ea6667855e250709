/** Who takes card payments in frames of their own. */
export const paymentHosts = [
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

export const paymentHostPrefixes = ['checkoutshopper-'];
