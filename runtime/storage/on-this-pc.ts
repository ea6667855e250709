/**
 * What is known of the company's work on this PC alone: what was done on others isn't in it. Whoever tells of it says "on this PC", or
 * asks the others.
 */
export interface OnThisPc<Known> {
  onThisPc: Known;
}
