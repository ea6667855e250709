/** What a mini-app's library tells the page at each press. */
export const pressedInFrame = 'pressed';
