/** Gives the focus to what is no control, such as a row or a heading: the keyboard goes on from there. */
export function focusPlace(place: HTMLElement): void {
  if (place.tabIndex < 0) place.tabIndex = -1;
  place.focus({ preventScroll: true });
}
