# One operation of the Windows driver. Its name and arguments come as JSON in the environment, never as script.
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'

function Get-MainWindows {
  Get-Process | Where-Object { $_.MainWindowHandle.ToInt64() -ne 0 -and $_.MainWindowTitle }
}

function Get-Id($process) {
  $process.MainWindowHandle.ToInt64().ToString()
}

function Get-Entry($process) {
  @{ id = (Get-Id $process); title = $process.MainWindowTitle }
}

function Get-Front {
  $front = [EvuU32]::GetForegroundWindow().ToInt64()
  Get-Process | Where-Object { $front -ne 0 -and $_.MainWindowHandle.ToInt64() -eq $front } | Select-Object -First 1
}

# Whether keys would reach another window than they are meant for.
function Test-Elsewhere {
  if ($a.PSObject.Properties.Name -notcontains 'into') { return $false }
  if ($a.into) { return [EvuU32]::GetForegroundWindow().ToInt64().ToString() -ne $a.into }
  return [bool](Get-Front)
}

function Get-Screen {
  Add-Type -AssemblyName System.Windows.Forms
  [System.Windows.Forms.SystemInformation]::VirtualScreen
}

function Write-Json($value) {
  [Console]::Out.WriteLine((ConvertTo-Json -InputObject $value -Compress))
}

try {
  [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
  $a = ConvertFrom-Json $env:EVU_DESKTOP_ARGS
  Add-Type -TypeDefinition ([System.IO.File]::ReadAllText($a.source))
  [void][EvuU32]::SetProcessDPIAware()

  switch ($a.operation) {
    'screenSize' {
      $screen = Get-Screen
      Write-Json @{ x = $screen.Left; y = $screen.Top; width = $screen.Width; height = $screen.Height }
    }
    'move' {
      [EvuU32]::MoveTo($a.x, $a.y)
      'OK'
    }
    'click' {
      if ($a.into -and [EvuU32]::IsCovered($a.x, $a.y, [long]$a.into)) {
        'OTHER_WINDOW'
      } else {
        [EvuU32]::Click($a.x, $a.y, $a.down, $a.up, $a.repeat)
        'OK'
      }
    }
    'type' {
      Add-Type -AssemblyName System.Windows.Forms
      if (Test-Elsewhere) {
        'OTHER_WINDOW'
      } else {
        [System.Windows.Forms.SendKeys]::SendWait($a.keys)
        'OK'
      }
    }
    'press' {
      if (Test-Elsewhere) {
        'OTHER_WINDOW'
      } else {
        [EvuU32]::Combo([int[]]@($a.mods), $a.key)
        'OK'
      }
    }
    'scroll' {
      [EvuU32]::Wheel($a.dx, $a.dy)
      'OK'
    }
    'screenshot' {
      $screen = Get-Screen
      Add-Type -AssemblyName System.Drawing
      $bitmap = [System.Drawing.Bitmap]::new($screen.Width, $screen.Height)
      $graphics = [System.Drawing.Graphics]::FromImage($bitmap)
      $graphics.CopyFromScreen($screen.Left, $screen.Top, 0, 0, $bitmap.Size)
      $bitmap.Save($a.path, [System.Drawing.Imaging.ImageFormat]::Png)
      $graphics.Dispose()
      $bitmap.Dispose()
    }
    'listWindows' {
      Write-Json @(Get-MainWindows | ForEach-Object { Get-Entry $_ })
    }
    'activeWindow' {
      $found = Get-Front
      if ($found) { Write-Json (Get-Entry $found) } else { 'null' }
    }
    'activateWindow' {
      $found = Get-MainWindows | Where-Object { (Get-Id $_) -eq $a.id } | Select-Object -First 1
      if ($found) {
        $restore = 9
        [void][EvuU32]::ShowWindow($found.MainWindowHandle, $restore)
        [void][EvuU32]::SetForegroundWindow($found.MainWindowHandle)
        'OK'
      } else {
        'NO_WINDOW'
      }
    }
    'listElements' {
      Add-Type -AssemblyName UIAutomationClient
      Add-Type -AssemblyName UIAutomationTypes
      $handle = [EvuU32]::GetForegroundWindow()
      if ($a.window) { $handle = [IntPtr]([long]$a.window) }
      $root = [System.Windows.Automation.AutomationElement]::FromHandle($handle)
      $all = $root.FindAll([System.Windows.Automation.TreeScope]::Descendants, [System.Windows.Automation.Condition]::TrueCondition)
      $elements = @()
      foreach ($element in $all) {
        if ($elements.Count -ge $a.limit) { break }
        $it = $element.Current
        $box = $it.BoundingRectangle
        if ($it.IsOffscreen -or $box.IsEmpty) { continue }
        $elements += @{
          role = $it.ControlType.ProgrammaticName; name = $it.Name
          x = $box.X; y = $box.Y; w = $box.Width; h = $box.Height
          enabled = $it.IsEnabled; password = $it.IsPassword
        }
      }
      Write-Json $elements
    }
  }
} catch {
  # Left to PowerShell, the error of an encoded command would come as XML.
  [Console]::Error.WriteLine($_.Exception.GetBaseException().Message)
  exit 1
}
