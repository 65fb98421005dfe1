import { type RefObject, useLayoutEffect, useState } from 'react';

/** The element's width in whole pixels. While it is hidden, the last one stays. */
export const useContainerWidth = (element: RefObject<HTMLElement | null>, fallback = 1280): number => {
  const [width, setWidth] = useState(fallback);
  useLayoutEffect(() => {
    const box = element.current;
    if (!box) return;
    const measure = () => setWidth((last) => Math.round(box.getBoundingClientRect().width) || last);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(box);
    return () => observer.disconnect();
  }, [element]);
  return width;
};
