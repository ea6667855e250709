/** On a field for a code that confirms something, whatever the case. The one on a card is none, nor is a voucher's. */
export const codeFieldWords =
  /(?<!\p{L})(?:(?:m|i|sms-?|push-?|photo-?|chip-?|qr-?)?tan|otp|(?:one[ -]?time|verification|confirmation|sms|einmal|bestätigungs|freigabe)[ -]?(?:code|pin|passwor[dt]|kennwort))(?!\p{L})|^(?:code|pin|(?:digit|ziffer) \d.*)$/iu;
