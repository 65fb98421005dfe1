import 'react';

declare module 'react' {
  interface CSSProperties {
    /** Values for the style sheet, such as the colour of a badge. */
    [variable: `--${string}`]: string | number | undefined;
  }
}
