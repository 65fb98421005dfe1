/** Where the layout changes. The first two are the container sizes `@4xl` and `@6xl` of the styles. */
export const W_4XL = 896;
export const W_6XL = 1152;
/** Below it, the graph begins as a list. */
export const W_LIST = 640;
/** From it, the figures and the insights stand side by side. */
export const W_TWO_COLUMNS = 1040;

export const FULL_RAIL = 264;
const ICON_RAIL = 56;

export const railWidthAt = (screenWidth: number): number =>
  screenWidth >= W_6XL ? FULL_RAIL : screenWidth >= W_4XL ? ICON_RAIL : 0;
