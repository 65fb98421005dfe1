// Takes the place of the imports of EvuU32, on a screen of 800 by 600, and prints each call of SendInput.
using System;

public static partial class EvuU32
{
    static POINT pointer;
    static bool locked;

    // Window 5 lies above window 6, on the left, and has a menu, 7.
    static IntPtr WindowFromPoint(POINT point) { return new IntPtr(point.X < 100 ? 5 : point.X < 200 ? 7 : 6); }
    static IntPtr GetAncestor(IntPtr window, uint which) { return window; }
    static uint GetWindowThreadProcessId(IntPtr window, out uint process) { return process = window.ToInt64() == 6 ? 2u : 1u; }
    static uint MapVirtualKey(uint code, uint mapType) { return 0; }
    static bool GetCursorPos(out POINT point) { point = pointer; return true; }
    static bool SetCursorPos(int x, int y) { pointer = new POINT { X = Math.Min(x, 799), Y = Math.Min(y, 599) }; return true; }

    static uint SendInput(uint count, INPUT[] inputs, int size)
    {
        if (locked) return 0;
        Console.WriteLine(size + ": " + string.Join(" ", Array.ConvertAll(inputs, it =>
            it.type == 1 ? "k" + it.u.ki.wVk + "/" + it.u.ki.dwFlags : "m" + it.u.mi.dwFlags + "/" + (int)it.u.mi.mouseData)));
        return count;
    }

    static void Main()
    {
        Combo(new[] { 17, 16 }, 36);
        Click(5, 5, 2, 4, 2);
        Wheel(0, -360);
        try { Click(5000, 5, 2, 4, 1); } catch (Exception error) { Console.WriteLine(error.Message); }
        Console.WriteLine("covered: " + IsCovered(50, 5, 5) + " " + IsCovered(150, 5, 5) + " " + IsCovered(50, 5, 6));
        locked = true;
        try { Combo(new int[0], 13); } catch (Exception error) { Console.WriteLine(error.Message); }
    }
}
