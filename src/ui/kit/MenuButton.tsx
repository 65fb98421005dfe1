import { type ComponentProps, type ReactNode, useEffect, useRef, useState } from 'react';
import { useSuspendNativeViews } from '../store/nativeViews.ts';
import { moveByArrowKeys } from './arrowKeys.ts';
import { IconButton } from './IconButton.tsx';
import { useDismiss } from './useDismiss.ts';

interface MenuButtonProps extends Omit<ComponentProps<typeof IconButton>, 'children' | 'onClick'> {
  icon: ReactNode;
  /** The menu's items: `MenuItem`, with labels and lines between them. Picking one closes the menu. */
  children: ReactNode;
  menuClassName?: string;
  /** More items are about to come; the first of all gets the focus then. */
  loading?: boolean;
  onOpen?: () => void;
  /** A choice leads the person elsewhere: what they type then must not press this button again. */
  leadsAway?: boolean;
}

/** A button with a menu below it. Arrows move in the menu, Escape closes it and gives the focus back. */
export function MenuButton({
  icon,
  children,
  menuClassName = '',
  loading = false,
  onOpen,
  leadsAway = false,
  ...button
}: MenuButtonProps) {
  const [open, setOpen] = useState(false);
  const container = useRef<HTMLDivElement>(null);
  const menu = useRef<HTMLDivElement>(null);
  const closeAndReturn = () => {
    setOpen(false);
    container.current?.querySelector('button')?.focus();
  };
  useSuspendNativeViews(open);
  useDismiss(container, open, (reason) => (reason === 'escape' ? closeAndReturn() : setOpen(false)));
  useEffect(() => {
    if (!open) return;
    const list = menu.current!;
    const moved = list !== document.activeElement && list.contains(document.activeElement);
    if (loading) list.focus();
    else if (!moved) list.querySelector('button')?.focus();
  }, [open, loading]);
  return (
    <div ref={container} className="relative inline-flex">
      <IconButton
        {...button}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => {
          if (!open) onOpen?.();
          setOpen(!open);
        }}
      >
        {icon}
      </IconButton>
      {open && (
        <div
          ref={menu}
          role="menu"
          aria-label={button.label}
          aria-busy={loading}
          tabIndex={-1}
          className={`menu absolute top-full right-0 mt-1 ${menuClassName}`}
          onKeyDown={moveByArrowKeys}
          onClick={(event) => {
            if (!(event.target as Element).closest('[role^=menuitem]')) return;
            if (leadsAway) setOpen(false);
            else closeAndReturn();
          }}
          onBlur={(event) => {
            // Tab leaves the menu, which then has nothing to show.
            if (event.relatedTarget && !container.current?.contains(event.relatedTarget)) setOpen(false);
          }}
        >
          {children}
        </div>
      )}
    </div>
  );
}

/** One line of a menu. `checked` marks the current one of several. */
export function MenuItem({ checked, className = '', ...props }: ComponentProps<'button'> & { checked?: boolean }) {
  return (
    <button
      type="button"
      role={checked === undefined ? 'menuitem' : 'menuitemradio'}
      aria-checked={checked}
      tabIndex={-1}
      {...props}
      className={`menu-item ${className}`}
    />
  );
}
