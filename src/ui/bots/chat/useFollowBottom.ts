import { type UIEvent, useLayoutEffect, useRef, useState } from 'react';

const NEAR_BOTTOM = 80;

/**
 * Keeps the end of a growing list in sight while the person is there, and their place while they read further up.
 * `firstKey` names the list's first item; each change of `jumps` leads to the end.
 */
export const useFollowBottom = (firstKey: string | undefined, jumps = 0) => {
  const scroller = useRef<HTMLDivElement>(null);
  const column = useRef<HTMLDivElement>(null);
  const [stuck, setStuck] = useState(true);
  const place = useRef({ stuck: true, top: 0, fromEnd: null as number | null });
  const stick = (value: boolean) => setStuck((place.current.stuck = value));

  useLayoutEffect(() => {
    const box = scroller.current!;
    const observer = new ResizeObserver(() => {
      if (place.current.stuck) box.scrollTop = box.scrollHeight;
    });
    observer.observe(box);
    observer.observe(column.current!);
    return () => observer.disconnect();
  }, []);

  // At the very top, the browser does not hold the reader's place by itself.
  useLayoutEffect(() => {
    const box = scroller.current!;
    if (firstKey && place.current.fromEnd !== null) box.scrollTop = box.scrollHeight - place.current.fromEnd;
    place.current.fromEnd = null;
  }, [firstKey]);

  const jumpToEnd = () => {
    stick(true);
    scroller.current!.scrollTo({ top: scroller.current!.scrollHeight, behavior: 'smooth' });
  };
  useLayoutEffect(() => {
    if (jumps > 0) jumpToEnd();
  }, [jumps]);

  return {
    scroller,
    column,
    stuck,
    onScroll: ({ currentTarget: { scrollTop, scrollHeight, clientHeight } }: UIEvent) => {
      // Only the person moves up. The distance alone also grows when more text comes before this event does.
      if (scrollHeight - scrollTop - clientHeight < NEAR_BOTTOM) stick(true);
      else if (scrollTop < place.current.top) stick(false);
      place.current.top = scrollTop;
    },
    /** Call it before earlier items are put in front. */
    holdPlace: () => {
      place.current.fromEnd = scroller.current!.scrollHeight - scroller.current!.scrollTop;
    },
    jumpToEnd,
  };
};
