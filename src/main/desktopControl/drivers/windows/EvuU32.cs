// Compiled by Windows PowerShell at each call, which knows no C# later than version 5.
using System;
using System.Collections.Generic;
using System.Runtime.InteropServices;

public static class EvuU32
{
    [StructLayout(LayoutKind.Sequential)]
    public struct MOUSEINPUT { public int dx, dy; public uint mouseData, dwFlags, time; public IntPtr dwExtraInfo; }

    [StructLayout(LayoutKind.Sequential)]
    public struct KEYBDINPUT { public ushort wVk, wScan; public uint dwFlags, time; public IntPtr dwExtraInfo; }

    [StructLayout(LayoutKind.Explicit)]
    public struct UNION { [FieldOffset(0)] public MOUSEINPUT mi; [FieldOffset(0)] public KEYBDINPUT ki; }

    [StructLayout(LayoutKind.Sequential)]
    public struct INPUT { public uint type; public UNION u; }

    [StructLayout(LayoutKind.Sequential)]
    public struct POINT { public int X, Y; }

    [DllImport("user32.dll", SetLastError = true)] static extern uint SendInput(uint count, INPUT[] inputs, int size);
    [DllImport("user32.dll", SetLastError = true)] static extern bool SetCursorPos(int x, int y);
    [DllImport("user32.dll")] static extern bool GetCursorPos(out POINT point);
    [DllImport("user32.dll")] static extern IntPtr WindowFromPoint(POINT point);
    [DllImport("user32.dll")] static extern IntPtr GetAncestor(IntPtr window, uint which);
    [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
    [DllImport("user32.dll")] static extern uint MapVirtualKey(uint code, uint mapType);
    [DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);
    [DllImport("user32.dll")] public static extern bool ShowWindow(IntPtr window, int command);
    [DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
    [DllImport("user32.dll")] public static extern bool SetProcessDPIAware();

    const uint GA_ROOT = 2;
    const uint INPUT_MOUSE = 0, INPUT_KEYBOARD = 1;
    const uint KEYEVENTF_EXTENDEDKEY = 1, KEYEVENTF_KEYUP = 2;
    const uint MOUSEEVENTF_MOVE = 1, MOUSEEVENTF_WHEEL = 0x0800, MOUSEEVENTF_HWHEEL = 0x1000;

    // Without the flag, Windows takes these keys for their twins on the numeric pad.
    static bool Extended(int vk)
    {
        return (vk >= 0x21 && vk <= 0x28) || Array.IndexOf(new[] { 0x2D, 0x2E, 0x5B, 0x5C, 0x6F, 0x90, 0xA3, 0xA5 }, vk) >= 0;
    }

    static INPUT Key(int vk, bool up)
    {
        var input = new INPUT { type = INPUT_KEYBOARD };
        input.u.ki.wVk = (ushort)vk;
        input.u.ki.wScan = (ushort)MapVirtualKey((uint)vk, 0);
        input.u.ki.dwFlags = (up ? KEYEVENTF_KEYUP : 0) | (Extended(vk) ? KEYEVENTF_EXTENDEDKEY : 0);
        return input;
    }

    static INPUT Mouse(uint flags, int data)
    {
        var input = new INPUT { type = INPUT_MOUSE };
        input.u.mi.dwFlags = flags;
        input.u.mi.mouseData = unchecked((uint)data);
        return input;
    }

    // One call, so that no other input comes between them.
    static void Send(params INPUT[] sequence)
    {
        uint sent = SendInput((uint)sequence.Length, sequence, Marshal.SizeOf(typeof(INPUT)));
        if (sent == sequence.Length) return;
        throw new InvalidOperationException(string.Format(
            "SendInput inserted {0} of {1} events (error {2}): Windows refused the input. This happens while a UAC prompt or the lock screen is showing; wait for the person to clear it.",
            sent, sequence.Length, Marshal.GetLastWin32Error()));
    }

    public static void Combo(int[] mods, int key)
    {
        var keys = new List<int>(mods) { key };
        var sequence = keys.ConvertAll(vk => Key(vk, false));
        keys.Reverse();
        sequence.AddRange(keys.ConvertAll(vk => Key(vk, true)));
        Send(sequence.ToArray());
    }

    public static void MoveTo(int x, int y)
    {
        if (!SetCursorPos(x, y))
            throw new InvalidOperationException(string.Format(
                "SetCursorPos({0}, {1}) failed (error {2}): the input desktop is not reachable (UAC prompt or locked screen?).",
                x, y, Marshal.GetLastWin32Error()));
        Send(Mouse(MOUSEEVENTF_MOVE, 0)); // the window below sees real input, and shows its hover
        POINT at;
        if (!GetCursorPos(out at) || at.X != x || at.Y != y)
            throw new InvalidOperationException(string.Format(
                "The pointer did not reach {0},{1} (it is at {2},{3}): the point is outside the screen, or the input desktop refused the move.",
                x, y, at.X, at.Y));
    }

    // Whether another program's window would get a click there. A menu is a window of its own.
    public static bool IsCovered(int x, int y, long window)
    {
        IntPtr found = GetAncestor(WindowFromPoint(new POINT { X = x, Y = y }), GA_ROOT);
        if (found.ToInt64() == window) return false;
        uint owner, other;
        GetWindowThreadProcessId(new IntPtr(window), out owner);
        GetWindowThreadProcessId(found, out other);
        return owner != other;
    }

    public static void Click(int x, int y, uint down, uint up, int repeat)
    {
        MoveTo(x, y);
        var sequence = new INPUT[2 * repeat];
        for (int i = 0; i < sequence.Length; i++) sequence[i] = Mouse(i % 2 == 0 ? down : up, 0);
        Send(sequence);
    }

    public static void Wheel(int dx, int dy)
    {
        if (dy != 0) Send(Mouse(MOUSEEVENTF_WHEEL, dy));
        if (dx != 0) Send(Mouse(MOUSEEVENTF_HWHEEL, dx));
    }
}
