/** A cough is over by then: whoever speaks on means to, and is not spoken over. */
export const coughMs = 350;
